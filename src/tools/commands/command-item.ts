import type { Keys } from "../keys.ts";

/** A line of the menus. What it does is defined in editor/commands/, under the same id. */
export interface CommandItem extends Keys {
	id: string;
	text: string;
	/**
	 * The page handles these keys itself: while the user types, they belong to the text, and during a drag they do nothing. All
	 * other keys work in every window, whatever has the focus.
	 */
	isSceneKey?: boolean;
	/** The native menu leaves it to the system. */
	role?: "about" | "selectAll" | "copy" | "paste";
	/** Shown in only one of the two menus: the native one, or that of the window. */
	only?: "native" | "window";
	/** What the window's menu shows in place of the usual text, or of the keys. */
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
	/** Groups are divided by separators. */
	groups: (CommandItem | SubMenu)[][];
}
