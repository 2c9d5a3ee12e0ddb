import { files, paths, system } from "desktop-shell/page";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { bringIn } from "./bring-in.tsx";

export async function copySelected(browser: EditorAssetsBrowser): Promise<void> {
	const { selectedKeys } = browser.state;
	if (selectedKeys.length === 0) {
		return; // what was copied before stays
	}
	browser.copiedFiles = selectedKeys;
	const folder = browser.projectFolder!; // what is selected lies in it
	await system.writeClipboard(browser.copiedFiles.map((path) => paths.relative(folder, path)).join("\n"));
}

/** Copies files into the browsed folder. Folders and taken names are left out. */
export async function pasteFiles(browser: EditorAssetsBrowser): Promise<void> {
	const { browsedPath } = browser.state;
	if (!browsedPath) {
		return;
	}
	const statuses = await Promise.all(browser.copiedFiles.map((path) => files.stat(path)));
	const copied = browser.copiedFiles.filter((_, index) => !statuses[index]?.isFolder);
	const isTaken = await Promise.all(copied.map((path) => files.exists(paths.join(browsedPath, paths.basename(path)))));
	await bringIn(
		browser,
		browsedPath,
		copied.filter((_, index) => !isTaken[index]),
	);
	await browser.refresh();
}
