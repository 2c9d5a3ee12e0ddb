import type { Menu } from "./command-item.ts";

/** Panels that can be closed. */
export const viewsMenu: Menu = {
	title: "Views",
	groups: [
		[
			{ id: "toggle-marketplace", text: "Marketplace" },
			{ id: "toggle-assistant", text: "AI Assistant" },
		],
	],
};
