/*
 * Shows the buttons that start, stop and reset a particle system. Whether it runs is read from the
 * system at each render and not kept here, so the component redraws after a click and when the
 * system reports that it has stopped.
 */
import type { ObjectOf } from "korvale";
import { Play, RotateCcw, Square } from "lucide-react";
import { useEffect } from "react";
import { listen } from "../../../../tools/listen.ts";
import { Button } from "../../../../ui/button.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { Searched } from "../../../fields/search.ts";

/** Starts and stops a system, and removes its particles. None of it is an edit. */
export function ParticleActions({ object: system }: { object: ObjectOf<"particleSystems"> }) {
	const redraw = useRedraw();
	// It can end by itself.
	useEffect(() => listen(system.onStoppedObservable, redraw), [system, redraw]);
	// One button does both, and its title and icon follow `isStarted`. Without the redraw, they
	// would still show the state before the click.
	const toggle = () => {
		system.isStarted ? system.stop() : system.start();
		redraw();
	};
	return (
		<Searched label="Start Stop Reset">
			<div className="flex gap-2">
				<Button variant="secondary" className="flex-1" title={system.isStarted ? "Stop" : "Start"} onClick={toggle}>
					{system.isStarted ? <Square className="fill-current" /> : <Play className="fill-current" />}
				</Button>
				<Button variant="secondary" className="flex-1" title="Reset" onClick={() => system.reset()}>
					<RotateCcw />
				</Button>
			</div>
		</Searched>
	);
}
