import { exportNodeToPath } from "../../../../project/export/korvale-files.ts";
import { toFileName } from "../../../../tools/assets/file-name.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { createAsset } from "../create/new-asset.ts";

/** Each dropped node of the scene tree becomes a file of the browsed folder, with all below it. Other rows are passed over. */
export async function exportRows(browser: EditorAssetsBrowser, ids: readonly string[]): Promise<void> {
	const { editor } = browser.props;
	const { scene } = editor.layout.preview;
	const find = (id: string) =>
		scene?.getMeshById(id) ?? scene?.getTransformNodeById(id) ?? scene?.getLightById(id) ?? scene?.getCameraById(id);
	// One after the other: two of one name want two files.
	for (const node of ids.flatMap((id) => find(id) ?? [])) {
		await createAsset(browser, toFileName(node.name), ".korvale", (path) => exportNodeToPath(editor, node, path));
	}
}
