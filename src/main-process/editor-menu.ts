import type { Shell } from "desktop-shell/main";
import type { EditorMenuOptions } from "../tools/messages.ts";
import { installMenu } from "./menu.ts";

/** Builds the menu of editor windows anew and installs it. */
export function setupEditorMenu(shell: Shell, _options: EditorMenuOptions): void {
	installMenu(shell, [
		{
			label: "Korvale Editor",
			submenu: [
				{ label: "About Korvale Editor", role: "about" },
				{ separator: true },
				{ label: "Exit Korvale Editor", accelerator: "CommandOrControl+Q", click: (window) => window?.send("editor:quit") },
			],
		},
		{
			label: "File",
			submenu: [{ label: "Save", accelerator: "CommandOrControl+S", click: (window) => window?.send("editor:save") }],
		},
		{
			label: "Window",
			submenu: [
				{ label: "Minimize", accelerator: "Command+M", click: (window) => window?.minimize() },
				{ label: "Close", accelerator: "Command+W", click: (window) => window?.send("editor:close") },
			],
		},
	]);
}
