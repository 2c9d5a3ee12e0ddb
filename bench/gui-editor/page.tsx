/*
 * Puts the outline, the canvas and the inspector of the GUI editor on one page and times steps of
 * a drag there. The three panes share one design, so a move reaches them as it would in the
 * editor. openGUI must run first, as it loads a generated GUI into the design and mounts the
 * panes. measureDrag then moves one button of that GUI and returns two lists of milliseconds, one
 * for steps and one for plain paintings.
 */
import "../../src/ui/theme.css";
import type { PlainRecord } from "korvale";
import { createRoot } from "react-dom/client";
import { Design } from "../../src/editor/windows/ge/design.ts";
import { DesignCanvas } from "../../src/editor/windows/ge/design-canvas.ts";
import { startMove } from "../../src/editor/windows/ge/drags.ts";
import { Inspector } from "../../src/editor/windows/ge/inspector.tsx";
import { Outline } from "../../src/editor/windows/ge/outline.tsx";
import { DesignView } from "../../src/editor/windows/ge/view.tsx";

/** Half of them buttons, half of them their texts. */
function makeGUI(count: number): PlainRecord[] {
	// Ten buttons to a row: 200 controls give 100 buttons in ten rows. Button 42 is in column 2 of
	// row 4, at left 2 × 180 - 810 = -450 and top 4 × 90 - 400 = -40.
	return Array.from({ length: count / 2 }, (_, index) => ({
		className: "Button",
		name: `Button ${index}`,
		left: (index % 10) * 180 - 810,
		top: Math.floor(index / 10) * 90 - 400,
		width: 160,
		height: 70,
		children: [{ className: "Text", text: `Entry ${index}` }],
	}));
}

const design = new Design();
const stage = new DesignCanvas(design);

async function open(count: number): Promise<void> {
	const root = { className: "Container", name: "root", width: "100%", height: "100%", children: makeGUI(count) };
	await design.getFileOptions("/menu.gui").show({ guiType: "fullscreen", name: "Menu", content: { root, width: 1920, height: 1080 } });
	createRoot(document.getElementById("root")!).render(
		<div className="grid h-full grid-cols-[200px_1fr_300px]">
			<Outline design={design} />
			<DesignView design={design} canvas={stage} />
			<Inspector design={design} />
		</div>,
	);
	// Rendering goes on after render() returns; half a second lets the panes mount before anyone
	// looks for the canvas.
	await new Promise((resolve) => setTimeout(resolve, 500));
}

/** Milliseconds until the canvas holds all that was painted on it. */
function measure(work: () => void): number {
	const brush = document.querySelector("canvas")!.getContext("2d")!;
	const start = performance.now();
	work();
	// Drawing commands may be queued. Reading a pixel back forces them to finish, so their cost
	// falls within the measured time.
	brush.getImageData(0, 0, 1, 1);
	return performance.now() - start;
}

/** Steps of a drag, and between them mere redraws of the same GUI. */
function measureDrag(steps: number): { step: number[]; painting: number[] } {
	const brush = document.querySelector("canvas")!.getContext("2d")!;
	const { designSize } = design.gui;
	const fineness = window.devicePixelRatio;
	// Needs a GUI of at least 86 controls, as half of them are children of the root.
	design.select([design.root.children[42]!]);
	const drag = startMove(design, { x: 0, y: 0 });
	const times: { step: number[]; painting: number[] } = { step: [], painting: [] };
	for (let step = 1; step <= steps; step++) {
		times.step.push(
			measure(() => {
				// The remainders keep the button near its start over any number of steps: step 50
				// goes to 0, 20 and step 51 to 1, 21.
				drag.move(step % 50, step % 30);
				// Painted at once rather than in a later frame, so that the step's time includes
				// it.
				stage.paint();
			}),
		);
		times.painting.push(
			measure(() => {
				// The same zoom and pixel density as on the stage, so that both paintings cover
				// equally large controls.
				brush.setTransform(stage.view.zoom * fineness, 0, 0, stage.view.zoom * fineness, 0, 0);
				design.root.draw(brush, { left: 0, top: 0, ...designSize });
			}),
		);
	}
	drag.cancel();
	return times;
}

Object.assign(window, { openGUI: open, measureDrag });
