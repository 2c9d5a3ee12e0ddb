/*
 * Draws the button that starts and stops the game and, during play, the restart button and three
 * badges with measurements. It keeps no state: the play component passes its own props and state
 * down, and clicks go back through two callbacks.
 */
import { Play, RotateCw, Square } from "lucide-react";
import { Badge } from "../../../../ui/badge.tsx";
import { Button } from "../../../../ui/button.tsx";
import { SpinnerUIComponent } from "../../../../ui/spinner.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../../ui/tooltip.tsx";

interface PlayControlsProps {
	/**
	 * False switches the button off. A disabledReason alone only changes the tooltip, because the
	 * click is what starts another try to install the packages.
	 */
	enabled: boolean;
	/** Why it can't be played, or only after another try to install the project's packages. */
	disabledReason: string;
	playing: boolean;
	/**
	 * Shows a spinner in the button, blocks it, and hides the restart button.
	 */
	preparingPlay: boolean;
	/**
	 * This and the two counts are taken once a second while the game runs. After a restart they
	 * keep their old values until the next measurement.
	 */
	currentFPS: number;
	activeMeshes: number;
	totalMeshes: number;
	/**
	 * One callback for both directions: the owner decides by its own activity whether to start or
	 * stop, not by the label shown here.
	 */
	onToggle(): void;
	onRestart(): void;
}

/** "Play", and what a running game shows in place of the viewport's toolbar. */
export function PlayControls(props: PlayControlsProps) {
	const { enabled, disabledReason, playing, preparingPlay, currentFPS, activeMeshes, totalMeshes, onToggle, onRestart } = props;
	// During play the row takes the full width, with badges on the left and buttons pushed to the
	// right.
	return (
		<div className={`flex shrink-0 items-center justify-between gap-2 ${playing ? "w-full" : ""}`}>
			{playing && (
				<div className="flex items-center gap-2">
					<Badge>FPS {currentFPS}</Badge>
					<Badge variant="secondary">Active Meshes {activeMeshes}</Badge>
					<Badge variant="secondary">Total Meshes {totalMeshes}</Badge>
				</div>
			)}
			<div className="ml-auto flex items-center gap-1">
				{playing && !preparingPlay && (
					<Tooltip>
						<TooltipTrigger asChild>
							<Button variant="ghost" size="icon" aria-label="Restart" title="" onClick={onRestart}>
								<RotateCw />
							</Button>
						</TooltipTrigger>
						<TooltipContent>Restart the game / application</TooltipContent>
					</Tooltip>
				)}
				<Tooltip>
					{/* A button that is switched off tells nothing. */}
					<TooltipTrigger asChild>
						<span className="inline-flex">
							<Button
								variant="ghost"
								className="px-2"
								aria-label={playing ? "Stop" : "Play"}
								disabled={preparingPlay || !enabled}
								onClick={onToggle}
							>
								{preparingPlay ? <SpinnerUIComponent width={16} /> : playing ? <Square /> : <Play />}
								<span className="@max-xl:hidden">{playing ? "Stop" : "Play"}</span>
							</Button>
						</span>
					</TooltipTrigger>
					{/* Above are the panel's own buttons. */}
					{!playing && (
						<TooltipContent side="bottom" className="pointer-events-none">
							{disabledReason || "Play the scene"}
						</TooltipContent>
					)}
				</Tooltip>
			</div>
		</div>
	);
}
