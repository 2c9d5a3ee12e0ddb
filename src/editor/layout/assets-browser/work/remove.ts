import { system } from "desktop-shell/page";
import { toast } from "sonner";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";

/** Moves to the system's trash what is selected, as far as the grid shows it: nobody means what he doesn't see. */
export async function removeSelected(browser: EditorAssetsBrowser): Promise<void> {
	const listed = new Set(browser.getShownFiles().map((file) => browser.getPath(file)));
	const removed = browser.state.selectedKeys.filter((path) => listed.has(path));
	if (removed.length > 0 && !system.trash(removed)) {
		toast.error("Failed to trash some assets");
	}
	await browser.refresh();
}
