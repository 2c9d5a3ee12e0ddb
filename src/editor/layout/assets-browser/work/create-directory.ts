/*
 * Creates a folder named "New Folder", or a free variant of that name, in the browsed folder; the
 * items are refreshed before the new path is selected, and a failure in any step goes to
 * tellFailure.
 */
import { files, paths } from "desktop-shell/page";
import { findAvailableFilename } from "../../../../tools/fs.ts";
import { tellFailure } from "../../../tell-failure.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";

export async function createDirectory(browser: EditorAssetsBrowser): Promise<void> {
	const { browsedPath } = browser.state;
	if (!browsedPath) {
		return;
	}
	try {
		const path = paths.join(browsedPath, await findAvailableFilename(browsedPath, "New Folder", ""));
		await files.createFolder(path);
		await browser.refreshItems();
		browser.setSelectedFile(path);
	} catch (error) {
		tellFailure(browser.props.editor, error, "The folder could not be created: ");
	}
}
