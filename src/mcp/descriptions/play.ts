/*
 * Describes how agents try out their work: start the game, act in it, read what happened, and stop
 * it. The usual order is `play_scene`, then `simulate_input` and `inspect_play_scene` while the
 * game runs, then `stop_scene`. Console entries come back from the first two directly, or from
 * `get_console_logs`, which hands out a position to go on from. The last two tools stand apart:
 * one moves the editor's camera, the other starts the project outside the editor.
 */
import { choice, flag, nodeArguments, number, type ToolTable, text } from "./tool-table.ts";

/**
 * Builds a list of texts, for which tool-table.ts has no builder. `as const` keeps `type` as the
 * literal "array"; widened to a string it would no longer fit `ToolArgument`.
 */
const texts = (description: string) => ({ type: "array", items: text(""), description }) as const;

/**
 * `pointerMovement` is written out because `vector` would append "[x, y, z]" and so ask for three
 * numbers, while a pointer has two. Nothing in this table is required: each argument has a default
 * or can be left out, so `simulate_input` with only ["w"] holds that key for 500 milliseconds.
 * `width` without `height` has no effect, a rule that the schema can't express and the text has to
 * tell.
 */
export const playTools = {
	play_scene: {
		description:
			"Starts the game in the viewport, anew when it runs already, lets it run for a while, and answers what it wrote to the console. The scripts are compiled first: read `errors`. The game goes on until `stop_scene`.",
		arguments: { durationMs: number("For how long to watch before the answer, in milliseconds, at most 30000. Default: 2000.") },
	},
	stop_scene: { description: "Ends the game. The edited scene shows again, as it was.", arguments: {} },
	simulate_input: {
		description:
			"Presses keys, moves the pointer and clicks in the running game. Keys are held for the whole time and released at its end. Answers what the game wrote to the console meanwhile. Only a click of the user's own can lock the pointer. Clicks go to the middle of the viewport, which comes to the front for them.",
		arguments: {
			keys: texts('Keys to hold together, such as ["w", "Shift"]: characters, or Space, Control, Alt, Enter, Escape, Tab, ArrowLeft, …'),
			durationMs: number("For how long, in milliseconds, at most 30000. Default: 500."),
			pointerMovement: {
				type: "array",
				items: number(""),
				description: "How far the pointer moves in that time, in pixels. [x, y], to the right and down",
			},
			click: choice(["left", "right"], "Button of the mouse to click with, after the keys. Default: no click."),
			holdClick: flag("Hold that button the whole time, as for a drag. Default: false."),
		},
	},
	inspect_play_scene: {
		description:
			"Reads the running game: camera, frames per second, playing animations, and place (centimetres), angles (radians) and speed of nodes. In the edited scene nothing moves.",
		arguments: { nodeIds: texts("Ids of nodes to read."), nodeNames: texts("Names of nodes to read.") },
	},
	get_console_logs: {
		description: "Reads the editor's console, where the game writes, too. Hand `nextId` on as `sinceId` to read only what is new.",
		arguments: {
			sinceId: number("Id of the first entry. Default: 0."),
			levels: { type: "array", items: choice(["log", "warn", "error"], ""), description: "Only entries of these levels. Default: all." },
			limit: number("How many of the newest entries, from 1 to 1000. Default: 100."),
		},
	},
	get_screenshot: {
		description:
			"Takes a screenshot of the viewport: of the game while it runs, else of the edited scene. Look at your work with it. A game's screenshot is as large as the user's viewport, and only stretched to another size: leave the size out to judge its proportions.",
		arguments: {
			width: number("In pixels. Default: as the viewport. Counts only together with `height`."),
			height: number("In pixels. Default: as the viewport."),
		},
	},
	focus_node: {
		description:
			"Moves the editor's own camera so that a node is in view. The user and `get_screenshot` see that while this camera is active, which is the node of the type EditorCamera: see `set_active_camera`.",
		arguments: nodeArguments,
	},
	run_project: {
		description:
			"Starts the project's own development server and opens its page in the user's browser. It shows what is saved: ask for that by `save_scene` first. To test a game, use `play_scene`.",
		arguments: {},
	},
} satisfies ToolTable;
