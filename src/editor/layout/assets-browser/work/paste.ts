import { files, paths, system } from "desktop-shell/page";
import { findAvailableFilename } from "../../../../tools/fs.ts";
import { createLimiter } from "../../../../tools/limiter.ts";
import { toast } from "../../../../ui/toaster.tsx";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { bringIn, showWhatComes } from "./bring-in.tsx";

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

/** Copies files into the browsed folder. Folders are left out, and so are names that are taken there. */
export async function pasteFiles(browser: EditorAssetsBrowser): Promise<void> {
	const { copiedFiles } = browser;
	if (copiedFiles.length > 0) {
		// A held key repeats the command before the first copy is complete.
		await showWhatComes(browser, (folder) => limit(() => pasteInto(browser, folder, copiedFiles)));
	}
}

async function pasteInto(browser: EditorAssetsBrowser, folder: string, copied: readonly string[]): Promise<string[]> {
	const plain = await Promise.all(copied.map(async (path) => ((await files.stat(path))?.isFolder ? [] : [path])));
	const copies = await Promise.all(
		plain.flat().map(async (from) => {
			const name = paths.basename(from);
			const extension = paths.extname(name);
			// Who pastes a file beside itself wants a variant of it.
			const isBeside = paths.dirname(from) === folder;
			const free = await findAvailableFilename(folder, paths.basename(name, extension), extension);
			return isBeside || free === name ? [{ from, to: paths.join(folder, free) }] : [];
		}),
	);
	const taken = copies.filter(({ length }) => length === 0).length;
	if (taken > 0) {
		const text =
			taken === 1 ? "A file was not pasted: its name is taken here." : `${taken} files were not pasted: their names are taken here.`;
		toast.info(text, { id: "taken names" });
	}
	return bringIn(browser, copies.flat());
}
