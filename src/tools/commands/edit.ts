import type { Menu } from "./command-item.ts";

export const editMenu: Menu = {
	title: "Edit",
	groups: [
		[
			{ id: "undo", text: "Undo", keys: "CommandOrControl+Z", isSceneKey: true },
			{ id: "redo", text: "Redo", keys: "CommandOrControl+Y", macKeys: "CommandOrControl+Shift+Z", isSceneKey: true },
		],
		[
			{ id: "select-all", text: "Select All", keys: "CommandOrControl+A", role: "selectAll" },
			{ id: "copy", text: "Copy", keys: "CommandOrControl+C", role: "copy" },
			{ id: "paste", text: "Paste", keys: "CommandOrControl+V", role: "paste" },
		],
		[{ id: "edit-project", text: "Project..." }],
		// On the native menu it stands in the application's own.
		[{ id: "edit-preferences", text: "Preferences...", only: "window" }],
	],
};
