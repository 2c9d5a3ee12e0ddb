/*
 * Describes the File menu as data: each inner list is a group between separators, and each id
 * leads to an action defined elsewhere. Only the first line reads differently in the window's
 * menu.
 */
import type { Menu } from "./command-item.ts";

export const fileMenu: Menu = {
	title: "File",
	groups: [
		[{ id: "open-project", text: "Open Project...", keys: "CommandOrControl+O", window: { text: "Open Project" } }],
		[{ id: "save-project", text: "Save", keys: "CommandOrControl+S" }],
		[
			{ id: "generate-scene", text: "Generate Current Scene", keys: "CommandOrControl+G" },
			{ id: "generate-project", text: "Generate All Scenes and Assets..." },
		],
		[{ id: "open-in-code-editor", text: "Open in Visual Studio Code" }],
		[{ id: "run-project", text: "Run Project..." }],
	],
};
