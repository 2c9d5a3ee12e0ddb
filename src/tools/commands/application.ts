/*
 * Describes the application's own menu, which only the native menu shows; the window's Edit menu
 * offers the preferences under the same id.
 */
import type { Menu } from "./command-item.ts";

export const applicationMenu: Menu = {
	title: "Korvale Editor",
	only: "native",
	groups: [
		[{ id: "about", text: "About Korvale Editor", role: "about" }],
		[{ id: "edit-preferences", text: "Preferences...", keys: "Command+," }],
		[{ id: "quit", text: "Exit Korvale Editor", keys: "CommandOrControl+Q" }],
	],
};
