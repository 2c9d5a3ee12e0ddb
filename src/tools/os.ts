import { application } from "desktop-shell/page";

export const isDarwin = (): boolean => application.platform === "darwin";

export const isWindows = (): boolean => application.platform === "win32";

export type SelectionKeys = Pick<MouseEvent, "ctrlKey" | "metaKey" | "shiftKey">;

/** The keys that select, of an event that opens a menu. On macOS, Ctrl is the key that opens it, with a click. */
export const getMenuKeys = ({ ctrlKey, metaKey, shiftKey }: SelectionKeys): SelectionKeys => ({
	ctrlKey: ctrlKey && !isDarwin(),
	metaKey,
	shiftKey,
});
