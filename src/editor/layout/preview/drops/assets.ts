import { paths, system } from "desktop-shell/page";
import { type AssetContainer, type Node, Vector3 } from "korvale";
import { convertedExtensions } from "../../../../tools/model-converter/convert.ts";
import { isUndoRedoEnabled } from "../../../../tools/undoredo.ts";
import { applyAssets } from "../../../edits/apply-assets.ts";
import { createObjects } from "../../../edits/create-objects.ts";
import type { Editor } from "../../../main.tsx";
import type { DropPlace } from "./drops.ts";

const modelExtensions: readonly string[] = [".glb", ".gltf", ".obj", ".korvale", ...convertedExtensions];

/** Models come into the scene at that place. Other files do something to the mesh there, or to the scene. */
export function dropAssets(editor: Editor, files: readonly string[], place: DropPlace): void {
	const isModel = (path: string) => modelExtensions.includes(paths.extname(path).toLowerCase());
	for (const path of files.filter(isModel)) {
		void dropModel(editor, path, place);
	}
	applyAssets(
		editor,
		place.mesh ?? editor.layout.preview.scene,
		files.filter((path) => !isModel(path)),
	);
}

/** Its topmost objects: what is below them goes along. */
function listRoots({ meshes, transformNodes, lights, cameras }: AssetContainer): Node[] {
	return [...meshes, ...transformNodes, ...lights, ...cameras].filter(({ parent }) => parent === null);
}

async function dropModel(editor: Editor, path: string, { point }: DropPlace): Promise<void> {
	if (!isUndoRedoEnabled()) {
		system.beep(); // a game runs
		return;
	}
	const loaded = await editor.layout.preview.importSceneFile(path);
	const roots = loaded ? listRoots(loaded) : [];
	for (const root of roots) {
		if (point && "position" in root && root.position instanceof Vector3) {
			root.position.addInPlace(point);
		}
	}
	if (roots.length > 0) {
		createObjects(editor, () => roots);
	}
}
