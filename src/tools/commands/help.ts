import type { Menu } from "./command-item.ts";

/** Command → page of the makers. */
export const helpPages: Record<string, string> = {
	"help-editor": "https://editor.korvale.example/documentation",
	"help-engine": "https://doc.korvale.example",
	"help-forum": "https://forum.korvale.example",
	"help-report": "https://forum.korvale.example/c/bugs",
};

export const helpMenu: Menu = {
	title: "Help",
	groups: [
		[
			{ id: "help-editor", text: "Editor Documentation..." },
			{ id: "help-engine", text: "Korvale Documentation..." },
		],
		[{ id: "help-forum", text: "Korvale Forum..." }],
		[{ id: "help-report", text: "Report an Issue..." }],
	],
};
