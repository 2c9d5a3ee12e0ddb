import type { ShellWindow } from "./types.ts";

/** "CommandOrControl+Shift+Z": Ctrl, or Command on macOS. "Command+M" works on macOS only, "Control+Y" everywhere. */
export type Accelerator = string;

/** Handled by the browser for the element that has the focus. The keys of such items still reach the page. */
export type MenuRole = "about" | "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll" | "minimize" | "close" | "quit";

export interface MenuItem {
	label?: string;
	separator?: boolean;
	/** A heading between items. */
	header?: boolean;
	accelerator?: Accelerator;
	role?: MenuRole;
	checked?: boolean;
	/** Its keys still work. */
	visible?: boolean;
	enabled?: boolean;
	submenu?: MenuItem[];
	/** `window`: the focused one. */
	click?: (window: ShellWindow | undefined) => void;
}

export type Menu = MenuItem[];
