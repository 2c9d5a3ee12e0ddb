/*
 * Puts the selected files into the system's trash and warns about what still refers to them. A
 * selection that touches the open project's own files is refused as a whole before anything is
 * trashed. After a successful removal the work is noted for undo, the browser is refreshed, and
 * then the project is searched for users of the removed files.
 */
import { paths, system } from "desktop-shell/page";
import { findUsers } from "../../../../project/asset-references.ts";
import { isNamedInScene } from "../../../../project/moves/follow.ts";
import { toast } from "../../../../ui/toaster.tsx";
import type { EditorWindow } from "../../../editor-window.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { noteFileWork } from "./file-work.ts";

/** Moves the selection to the system's trash. */
export async function removeSelected(browser: EditorAssetsBrowser): Promise<void> {
	const removed = browser.state.selectedKeys;
	const { state } = browser.props.editor;
	// The entries can be empty, for instance before a scene was opened, hence the check of each
	// one below.
	const needed = [
		state.projectPath,
		state.lastOpenedScenePath,
		state.projectPath && paths.join(paths.dirname(state.projectPath), "assets"),
	];
	const kept = removed.find((path) => needed.some((own) => own && (own === path || paths.isInside(path, own))));
	if (kept) {
		toast.error(`"${paths.basename(kept)}" was not removed`, {
			description: "The open project needs it. Open another scene first to remove this one.",
		});
		return;
	}
	// An empty selection skips the trash and both messages; only the refresh remains.
	const isRemoved = removed.length > 0 && system.trash(removed);
	if (isRemoved) {
		const title = removed.length === 1 ? `"${paths.basename(removed[0]!)}" is` : `${removed.length} files are`;
		noteFileWork(browser, `${title} in the system's trash`, "Undo doesn't bring files back. Restore them from there.");
	}
	if (removed.length > 0 && !isRemoved) {
		toast.error("Failed to trash some assets", { description: "Remove them in your system's file manager instead." });
	}
	await browser.refresh();
	const { projectPath } = browser.props.editor.state;
	if (isRemoved && projectPath) {
		await tellUsers(browser.props.editor, paths.dirname(projectPath), removed);
	}
}

/** References to them work again once they are restored from the trash. */
async function tellUsers({ layout: { preview } }: EditorWindow, projectFolder: string, removed: readonly string[]) {
	const users = await findUsers(projectFolder, removed);
	const { scene, loadedScenePath } = preview;
	// Relative to the project, to be comparable with the entries of the users list.
	const openScene = loadedScenePath && paths.relative(projectFolder, loadedScenePath);
	const names = removed.map((path) => paths.relative(projectFolder, path));
	// The files don't contain yet what the user has added since the last save.
	if (scene && openScene && !users.includes(openScene) && isNamedInScene(scene, names)) {
		// Put first, so that the open scene is among the three names shown.
		users.unshift(openScene);
	}
	if (users.length > 0) {
		// Five users give three names "and 2 more".
		const shown = users.slice(0, 3).map((path) => `"${paths.basename(path)}"`);
		const others = users.length > shown.length ? ` and ${users.length - shown.length} more` : "";
		const title = removed.length === 1 ? `"${paths.basename(removed[0]!)}" is still in use` : "Some removed assets are still in use";
		toast.warning(title, {
			description: `By ${shown.join(", ")}${others}. References work again after you restore a file from the trash.`,
			duration: 10_000,
		});
	}
}
