/*
 * Moves and renames assets, and tells the user what came of it. Both moveInto and renameAsset
 * reduce their request to pairs of old and new paths and hand them to move, which runs them,
 * reports failures, notes the work for undo and refreshes the browser. Afterwards the project's
 * code is searched for the old names, without holding up the caller.
 */
import { files, paths } from "desktop-shell/page";
import { isPackage } from "../../../../assets/index.ts";
import { handleExportScripts } from "../../../../project/export/scripts.ts";
import { findCodeReferences } from "../../../../project/moves/code-references.ts";
import { type AssetMove, moveAssets } from "../../../../project/moves/move-assets.ts";
import { waitForRewriting } from "../../../../project/moves/rewrite-references.ts";
import { isPlainName } from "../../../../tools/assets/file-name.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import { toast } from "../../../../ui/toaster.tsx";
import type { EditorWindow } from "../../../editor-window.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { noteFileWork } from "./file-work.ts";
import { showProgress } from "./notices.ts";

/** Moves files and folders into a folder. Existing files there are never replaced. */
export async function moveInto(browser: EditorAssetsBrowser, folder: string, moved: readonly string[]): Promise<void> {
	const moves = moved.map((from) => ({ from, to: paths.join(folder, paths.basename(from)) }));
	// Leaves out items that are in the folder already, and the folder itself when it is part of
	// the selection, since it can't go into itself.
	await move(
		browser,
		moves.filter(({ from, to }) => from !== to && from !== folder),
		(count) => `${count === 1 ? "An asset" : `${count} assets`} could not be moved. See the console.`,
	);
}

/** The new name for a typed text: the extension stays, which plain folders don't have. Null if nothing changes. */
export function getNewName(name: string, typed: string, isPlainFolder = false): string | null {
	if (typed.trim() === "" || typed === name) {
		return null;
	}
	// For "a.png", typing "b" or "b.png" gives "b.png", while "b.jpg" gives "b.jpg.png". A plain
	// folder "v1.2" takes the typed "v2" as it is, because its dot starts no extension.
	const extension = isPlainFolder ? "" : paths.extname(name);
	return isPlainFolder || paths.extname(typed) === extension ? typed : typed + extension;
}

export async function renameAsset(browser: EditorAssetsBrowser, from: string, typed: string): Promise<void> {
	// Taken before the first await, to be compared with the selection once the move is done.
	const selected = new Set(browser.state.selectedKeys);
	// A package counts as a file here even if it is a folder on disk, so its extension is kept.
	const isPlainFolder = !isPackage(from) && (await files.stat(from))?.isFolder;
	const name = getNewName(paths.basename(from), typed, isPlainFolder);
	// The second check catches "a" typed for "a.png": the extension is added back and the old name
	// results.
	if (name === null || name === paths.basename(from)) {
		return;
	}
	if (!isPlainName(name)) {
		const description = `"${typed}" is not a valid file name`;
		browser.report(`"${paths.basename(from)}" could not be renamed`, description);
		toast.error("Failed to rename the file or folder.", { description });
		return;
	}
	const to = paths.join(paths.dirname(from), name);
	const isMoved = await move(browser, [{ from, to }], () => "Failed to rename the file or folder.");
	// If the user has selected another file meanwhile, that selection stays.
	if (isMoved && browser.state.selectedKeys.every((path) => selected.has(path))) {
		browser.setSelectedFile(to);
	}
}

/** Returns whether all were moved. */
async function move(browser: EditorAssetsBrowser, moves: AssetMove[], describeFailures: (count: number) => string): Promise<boolean> {
	if (moves.length === 0) {
		return true;
	}
	const { editor } = browser.props;
	// Failed moves come back as a list with their errors, so the rest of the batch can still be
	// reported as moved.
	const failed = await showProgress(() => moveAssets(editor, moves));
	const reasons = failed.map(({ from, error }) => `"${paths.basename(from)}" was not moved: ${reasonOf(error)}`);
	for (const reason of reasons) {
		editor.layout.console.error(reason);
	}
	if (failed.length > 0) {
		toast.error(describeFailures(failed.length), { description: failed.length === 1 ? reasons[0] : undefined });
	}
	const stayed = new Set(failed.map(({ from }) => from));
	// What is noted and searched for in code is limited to moves that succeeded.
	const moved = moves.filter(({ from }) => !stayed.has(from));
	if (moved.length > 0) {
		toast.success("Assets updated successfully");
		noteFileWork(browser, describeMoves(moved), "Undo doesn't change files back. Move or rename them here.");
	}
	await browser.refresh();
	// Not awaited: the result doesn't wait for the scripts to be exported or the code to be
	// searched.
	void tellCodeThatNames(editor, moved);
	return failed.length === 0;
}

function describeMoves([first, ...others]: readonly AssetMove[]): string {
	const name = paths.basename(first!.from);
	// Only a rename keeps the directory, and it carries a single item. Moves from moveInto that
	// would keep it were filtered out, so looking at the first pair is enough.
	if (paths.dirname(first!.from) === paths.dirname(first!.to)) {
		return `"${name}" was renamed`;
	}
	return others.length === 0 ? `"${name}" was moved` : `${others.length + 1} files were moved`;
}

/** References in scenes and assets are updated automatically, but a game whose code contains the old name would show nothing. */
async function tellCodeThatNames(editor: EditorWindow, moves: readonly AssetMove[]) {
	const projectFolder = paths.dirname(editor.state.projectPath!); // what was moved lies in it
	const named = moves.map(({ from, to }): [string, string] => [paths.relative(projectFolder, from), paths.relative(projectFolder, to)]);
	// The old path decides: something moved out of "src/" or within it counts, something moved
	// into it doesn't.
	if (named.some(([path]) => path.startsWith("src/")) && (await files.exists(paths.join(projectFolder, "src/scripts.ts")))) {
		// A game that runs imports the scripts from there.
		await waitForRewriting(projectFolder);
		await handleExportScripts(editor);
	}
	const references = await findCodeReferences(projectFolder, named);
	const findings = references.map(({ source, text, present }) => `"${source}" says "${text}", which is "${present}" now.`);
	for (const finding of findings) {
		editor.layout.console.warn(finding);
	}
	if (findings.length > 0) {
		// With three findings, the toast quotes the first and says that the console names 2 more.
		const description = findings.length === 1 ? findings[0] : `${findings[0]} The console names ${findings.length - 1} more.`;
		toast.warning("Your code may still use the old name", { description, duration: 10_000 });
	}
}
