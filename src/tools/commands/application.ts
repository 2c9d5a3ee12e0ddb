import type { Menu } from "./command-item.ts";

export const applicationMenu: Menu = {
	title: "Korvale Editor",
	only: "native",
	groups: [
		[{ id: "about", text: "About Korvale Editor", role: "about" }],
		[{ id: "quit", text: "Exit Korvale Editor", keys: "CommandOrControl+Q" }],
	],
};
