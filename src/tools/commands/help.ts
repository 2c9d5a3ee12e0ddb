/*
 * Describes the Help menu: two documentations, the forum and issue reports, none of which has
 * keys.
 */
import type { Menu } from "./command-item.ts";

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
