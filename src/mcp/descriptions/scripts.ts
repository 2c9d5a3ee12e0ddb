/*
 * Describes the tools that write scripts and tie them to nodes. A script is made or written as a
 * file first, then attached by its path, and detaching it leaves the file alone. The path is what
 * links all of these steps, so the tools that work on one script require it.
 */
import { nodeArguments, type ToolTable, text } from "./tool-table.ts";

/**
 * One object for each tool that takes a script, so agents read the same form of path everywhere,
 * counted from the project's folder.
 */
const path = text('Path of the script in the project, such as "src/player/controller.ts".');

/**
 * Where a node is needed too, `required` still names only `path`, since the node may come by id or
 * by name.
 */
export const scriptsTools = {
	list_scripts: { description: 'Lists the scripts of the project: all ".ts" and ".tsx" files below "src".', arguments: {} },
	create_script: {
		description:
			"Makes a script from the editor's template: a class whose `onStart` and `onUpdate` the game calls, with the object that the script is attached to. A script that is there already goes to the trash. To change one, use `write_script`.",
		arguments: { path, className: text('Name of the class. Default: "MyScriptComponent".') },
		required: ["path"],
	},
	read_script: { description: "Reads the text of a script.", arguments: { path }, required: ["path"] },
	write_script: {
		description: "Writes the whole text of a script. What was there goes to the trash.",
		arguments: { path, content: text("The new text. Default: an empty one.") },
		required: ["path"],
	},
	attach_script: {
		description:
			"Attaches a script to a node, so that it runs on that node in the game. Answers the properties that the script shows in the inspector, or as `compileError` why they can't be read.",
		arguments: { ...nodeArguments, path },
		required: ["path"],
	},
	list_attached_scripts: {
		description: "Lists the scripts that are attached to a node, with the properties that they show and their values.",
		arguments: nodeArguments,
	},
	detach_script: {
		description: "Takes a script off a node. Its file stays.",
		arguments: { ...nodeArguments, path },
		required: ["path"],
	},
} satisfies ToolTable;
