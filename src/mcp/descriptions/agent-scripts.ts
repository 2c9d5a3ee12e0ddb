/*
 * Describes the tools with which an agent learns about, writes, runs and lists automation scripts.
 * `tools` spreads this table among the others, so each key is the name an agent calls and has to
 * be unique across all tables.
 */
import { type ToolTable, text } from "./tool-table.ts";

/**
 * Ends with a full stop because `run_agent_script` appends its default to it.
 */
const name = 'Name of the script, such as "forest.js", also in folders.';

/**
 * Running requires no argument, as both have a default; writing needs both.
 */
export const agentScriptsTools = {
	get_editor_api: {
		description: "Tells how to write an automation script, with an example. Read it before you write one.",
		arguments: {},
	},
	write_agent_script: {
		description:
			"Writes an automation script: code that runs once in the editor and builds in the open scene. What the game runs is written with `write_script`.",
		arguments: { name: text(name), content: text("The JavaScript source, with an exported function `main`.") },
		required: ["name", "content"],
	},
	run_agent_script: {
		description:
			"Runs an automation script with the editor, and answers the text, number or boolean that its `main` returns. The user can't undo what it does, but when they interrupt you, it ends where it next waits.",
		arguments: {
			name: text(`${name} Default: "agent-script.js".`),
			content: text("Source to write first. Default: the script as it was written last."),
		},
	},
	list_agent_scripts: { description: "Lists the automation scripts that were written for this piece of work.", arguments: {} },
} satisfies ToolTable;
