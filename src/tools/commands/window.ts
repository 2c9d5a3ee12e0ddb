/*
 * Describes the Window menu, whose two lines minimize and close the window.
 */
import type { Menu } from "./command-item.ts";

export const windowMenu: Menu = {
	title: "Window",
	groups: [
		[
			{ id: "minimize-window", text: "Minimize", keys: "Command+M" },
			{ id: "close-window", text: "Close", keys: "Command+W" },
		],
	],
};
