import type { Menu } from "./command-item.ts";

export const fileMenu: Menu = {
	title: "File",
	groups: [
		[{ id: "open-project", text: "Open Project...", keys: "CommandOrControl+O", window: { text: "Open Project" } }],
		[{ id: "save-project", text: "Save", keys: "CommandOrControl+S" }],
		[{ id: "open-in-code-editor", text: "Open in Visual Studio Code" }],
	],
};
