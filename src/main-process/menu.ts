import type { Menu, Shell } from "desktop-shell/main";

/** Replaces the application's menu. The developer tools open by their keys whichever menu is installed. */
export function installMenu(shell: Shell, menu: Menu): void {
	shell.setMenu([
		...menu,
		{
			visible: false,
			submenu: [{ label: "Developer Tools", accelerator: "CommandOrControl+Alt+I", click: (window) => window?.openDevTools() }],
		},
	]);
}
