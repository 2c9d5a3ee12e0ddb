import { paths, system } from "desktop-shell/page";
import { type AssetContainer, type Node, Vector3 } from "korvale";
import { convertedExtensions } from "../../../../tools/model-converter/convert.ts";
import { isUndoRedoEnabled } from "../../../../tools/undoredo.ts";
import { applyMaterialAssetToObject } from "../../../edits/apply-material.ts";
import { createObjects } from "../../../edits/create-objects.ts";
import type { Editor } from "../../../main.tsx";
import type { DropPlace } from "./drops.ts";

type DropAsset = (editor: Editor, path: string, place: DropPlace) => unknown;

/** What a file does where it is dropped. One more kind of file is one more row here; all others do nothing. */
const drops: { extensions: string[]; drop: DropAsset }[] = [
	{ extensions: [".glb", ".gltf", ".obj", ".korvale", ...convertedExtensions], drop: dropModel },
	{ extensions: [".material"], drop: (editor, path, { mesh }) => applyMaterialAssetToObject(editor, mesh, path) },
];

/** Of several selected files all are meant, whatever kind the dragged one is of. */
export function dropAssets(editor: Editor, dragged: readonly string[], place: DropPlace): void {
	const { selectedKeys } = editor.layout.assets.state;
	for (const path of dragged.every((file) => selectedKeys.includes(file)) ? selectedKeys : dragged) {
		const extension = paths.extname(path).toLowerCase();
		void drops.find(({ extensions }) => extensions.includes(extension))?.drop(editor, path, place);
	}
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
