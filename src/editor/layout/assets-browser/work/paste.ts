import { files, paths, system } from "desktop-shell/page";
import { createLimiter } from "../../../../tools/limiter.ts";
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

const limit = createLimiter(1);

/** Copies files into the browsed folder. Folders and taken names are left out. */
export async function pasteFiles(browser: EditorAssetsBrowser): Promise<void> {
	const { browsedPath } = browser.state;
	const { copiedFiles } = browser;
	if (browsedPath && copiedFiles.length > 0) {
		// A held key repeats the command before the first copy is complete.
		await limit(() => pasteInto(browser, browsedPath, copiedFiles));
		await browser.refresh();
	}
}

async function pasteInto(browser: EditorAssetsBrowser, folder: string, copied: readonly string[]): Promise<void> {
	const canPaste = async (path: string) =>
		!(await files.stat(path))?.isFolder && !(await files.exists(paths.join(folder, paths.basename(path))));
	const arePastable = await Promise.all(copied.map(canPaste));
	await bringIn(
		browser,
		folder,
		copied.filter((_, index) => arePastable[index]),
	);
}
