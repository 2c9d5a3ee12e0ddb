/*
 * Picks an available filename in the browsed folder, passes its project-relative path to
 * `freeNames`, has the caller's `write` fill it and refreshes the panel.
 */
import { files, paths } from "desktop-shell/page";
import { freeNames } from "../../../../project/moves/move-assets.ts";
import { findAvailableFilename } from "../../../../tools/fs.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";

/** Writes an asset under the first free name in the browsed folder. `write` gets its path, which nothing has yet. */
export async function createAsset(
	browser: EditorAssetsBrowser,
	name: string,
	extension: string,
	write: (path: string) => Promise<void>,
): Promise<string> {
	const { browsedPath } = browser.state;
	if (!browsedPath) {
		throw new Error("no folder is open in the assets browser");
	}
	const path = paths.join(browsedPath, await findAvailableFilename(browsedPath, name, extension));
	// Comes before the write: if this rejects, nothing has been written under the new path. It
	// takes paths relative to the project folder, whereas `write` gets the joined one.
	await freeNames(browser.props.editor, [paths.relative(browser.projectFolder!, path)]);
	await write(path);
	await browser.refreshItems();
	return path;
}

export const toJson = (content: unknown): string => JSON.stringify(content, null, "\t");

export const createJsonAsset = (browser: EditorAssetsBrowser, name: string, extension: string, content: unknown): Promise<string> =>
	createAsset(browser, name, extension, (path) => files.write(path, toJson(content)));
