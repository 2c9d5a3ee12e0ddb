/*
 * Describes what can be done with a design as plain lists of commands: a text, keys, an optional
 * check and an action. The actions close over the design and hand it to the editing functions, so
 * the lists hold no state of their own. The checks are functions too, so they read the selection
 * when they are asked, not when the lists are built.
 */
import { type CopiedSelection, getClipboardCommands } from "../clipboard.ts";
import type { WindowCommand, WindowMenu } from "../commands.ts";
import { getZoomMenu } from "../zoom-menu.ts";
import type { Design } from "./design.ts";
import type { DesignCanvas } from "./design-canvas.ts";
import { newControls } from "./new-controls.ts";
import { nudge } from "./nudge.ts";
import { addControl, copySelected, paste, removeSelected, shiftSelected } from "./tree-edits.ts";

export const getCopied = (design: Design): CopiedSelection => ({
	canCopy: () => design.movable.length > 0,
	copy: () => copySelected(design),
	remove: () => removeSelected(design),
	paste: (text) => paste(design, text),
});

/** What the "Edit" menu has beside undo and redo. */
export function getEditCommands(design: Design): WindowCommand[][] {
	const isEnabled = () => design.movable.length > 0;
	return [
		[
			...getClipboardCommands(getCopied(design)),
			{ text: "Remove", keys: "Delete", isSceneKey: true, isEnabled, run: () => removeSelected(design) },
		],
		[
			{
				text: "Select All",
				keys: "CommandOrControl+A",
				isSceneKey: true,
				// The walk also yields the root and whatever is nested. Keeping the direct
				// children of the root avoids selecting a control together with the container that
				// already carries it.
				run: () => design.select([...design.root.walk()].filter(({ parent }) => parent === design.root)),
			},
			{
				text: "Select Nothing",
				keys: "Escape",
				isSceneKey: true,
				isEnabled: () => design.selected.length > 0,
				run: () => design.select([]),
			},
		],
	];
}

export function getMenus(design: Design, canvas: DesignCanvas): WindowMenu[] {
	const isEnabled = () => design.movable.length > 0;
	/** In the tree these keys go from row to row. */
	const isMovable = () => isEnabled() && !document.activeElement?.closest("[role=tree]");
	// Makes two commands from one arrow key, a step of 1 and a step of 10 with Shift. "Left"
	// passes -1 and 0, so Shift+ArrowLeft nudges by -10 and 0.
	const move = (text: string, key: string, right: number, down: number): WindowCommand[] => [
		{ text: `Move ${text}`, keys: key, isSceneKey: true, isEnabled: isMovable, run: () => nudge(design, right, down) },
		{
			text: `Move ${text} by 10`,
			keys: `Shift+${key}`,
			isSceneKey: true,
			isEnabled: isMovable,
			run: () => nudge(design, right * 10, down * 10),
		},
	];
	return [
		["Add", [newControls.map(({ record }) => ({ text: record["className"], run: () => addControl(design, record) }))]],
		[
			"Arrange",
			[
				[
					...move("Left", "ArrowLeft", -1, 0),
					...move("Right", "ArrowRight", 1, 0),
					...move("Up", "ArrowUp", 0, -1),
					...move("Down", "ArrowDown", 0, 1),
				],
				[
					{ text: "Earlier in Order", keys: "CommandOrControl+ArrowUp", isSceneKey: true, isEnabled, run: () => shiftSelected(design, -1) },
					{ text: "Later in Order", keys: "CommandOrControl+ArrowDown", isSceneKey: true, isEnabled, run: () => shiftSelected(design, 1) },
				],
			],
		],
		getZoomMenu(() => canvas),
	];
}
