/*
 * Describes the Edit menu as data, with undo and redo as constants of their own that other code
 * can import. The ids tie the lines to their actions, so renaming one here breaks that tie.
 */
import type { CommandItem, Menu } from "./command-item.ts";

export const undoItem: CommandItem = { id: "undo", text: "Undo", keys: "CommandOrControl+Z", isSceneKey: true };

export const redoItem: CommandItem = {
	id: "redo",
	text: "Redo",
	keys: "CommandOrControl+Y",
	macKeys: "CommandOrControl+Shift+Z",
	isSceneKey: true,
};

/**
 * "edit-preferences" also stands in the application's menu, so one action serves both.
 */
export const editMenu: Menu = {
	title: "Edit",
	groups: [
		[undoItem, redoItem],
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
