/*
 * Creates an asset in the folder that the panel browses: the shared `createAsset` does the work,
 * then the panel lists its items again.
 */
import { files } from "desktop-shell/page";
import * as assets from "../../../../assets/new-asset.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";

/** In the browsed folder. */
export async function createAsset(
	browser: EditorAssetsBrowser,
	name: string,
	extension: string,
	write: (path: string) => Promise<void>,
): Promise<string> {
	const { browsedPath } = browser.state;
	// Thrown before anything is written.
	if (!browsedPath) {
		throw new Error("no folder is open in the assets browser");
	}
	const path = await assets.createAsset(browser.props.editor, browsedPath, name, extension, write);
	// Awaited, so callers get the path only after the refresh.
	await browser.refreshItems();
	return path;
}

export const createJsonAsset = (browser: EditorAssetsBrowser, name: string, extension: string, content: unknown): Promise<string> =>
	createAsset(browser, name, extension, (path) => files.write(path, assets.toJson(content)));
