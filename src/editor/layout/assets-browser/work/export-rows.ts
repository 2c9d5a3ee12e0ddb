/*
 * Writes nodes of the open scene as files into the browsed folder. Ids are resolved to nodes
 * first, then the nodes are exported strictly one after another, because the choice of a free name
 * depends on the files already written. The browser is refreshed once at the end.
 */
import { files, paths } from "desktop-shell/page";
import { exportNodeToPath } from "../../../../project/export/korvale-files.ts";
import { freeNames } from "../../../../project/moves/move-assets.ts";
import { toFileName } from "../../../../tools/assets/file-name.ts";
import { findAvailableFilename } from "../../../../tools/fs.ts";
import { getAllLights } from "../../../../tools/light/cluster.ts";
import { findOwnNode, keepOwn } from "../../../../tools/scene/contents.ts";
import { showAlert, showConfirm } from "../../../../ui/dialog.tsx";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";

/** Exports each dropped node of the scene tree, with everything below it, to a file in the current folder. Other rows are ignored. */
export async function exportRows(browser: EditorAssetsBrowser, ids: readonly string[]): Promise<void> {
	const { editor } = browser.props;
	const { browsedPath } = browser.state;
	const { scene } = editor.layout.preview;
	// Lights get a second lookup through getAllLights. An id that matches nothing gives undefined
	// or null, which the loop below drops.
	const find = (id: string) => scene && (findOwnNode(scene, "id", id) ?? keepOwn(getAllLights(scene)).find((light) => light.id === id));
	if (!browsedPath || ids.length === 0) {
		return;
	}
	if (!browser.isAssetsFolder()) {
		showAlert("Warning", 'You can only export nodes to at least in the root "assets" folder.');
		return;
	}
	const written = new Set<string>();
	for (const node of ids.flatMap((id) => find(id) ?? [])) {
		const name = toFileName(node.name);
		const isSecond = written.has(name); // pasted copies have equal names
		// Of two nodes named "Chair", the first aims at "Chair.korvale" and may ask to overwrite
		// it. The second takes a free name, so it can't replace its twin.
		const path = paths.join(browsedPath, isSecond ? await findAvailableFilename(browsedPath, name, ".korvale") : `${name}.korvale`);
		written.add(name);
		// A refusal skips this node alone.
		if (!(await files.exists(path)) || (await askToOverwrite(node.name))) {
			await freeNames(editor, [paths.relative(browser.projectFolder!, path)]);
			await exportNodeToPath(editor, node, path);
		}
	}
	await browser.refreshAll();
}

const askToOverwrite = (name: string) =>
	showConfirm("Overwrite Scene?", `A scene named "${name}" already exists at this location. Do you want to overwrite it?`);
