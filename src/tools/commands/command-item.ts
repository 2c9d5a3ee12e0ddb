import type { Keys } from "../keys.ts";

/** A line of the menus. What it does stands in editor/commands/, under the same id. */
export interface CommandItem extends Keys {
	id: string;
	text: string;
	/**
	 * These keys belong to the text that is being typed, if there is one, and rest while the pointer holds something. So the
	 * page listens for them itself; all others work in every window, whatever has the focus.
	 */
	isSceneKey?: boolean;
	/** The native menu leaves it to the system. */
	role?: "about" | "selectAll" | "copy" | "paste";
	/** Stands in one of the two menus only: the application's native one, or that of the window. */
	only?: "native" | "window";
	/** Where the menu of the window has other words, or another remark beside them than the keys. */
	window?: { text?: string; remark?: string };
}

/** A heading within a menu. */
export interface MenuHeading {
	heading: string;
}

export interface SubMenu {
	text: string;
	items: (CommandItem | MenuHeading)[];
}

export interface Menu {
	title: string;
	only?: "native" | "window";
	/** With a separator between each two. */
	groups: (CommandItem | SubMenu)[][];
}
