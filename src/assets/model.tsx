/*
 * Decides how model files behave in the editor: how they look, what their menu offers, and what
 * dropping, reloading and opening them does. One object serves three exported kinds, while blend
 * files have nothing but an icon. A drop imports into the preview's scene and passes the topmost
 * objects on as one edit, whereas a conversion loads into a scene of its own that lives just long
 * enough to be serialized.
 */
import { files } from "desktop-shell/page";
import { type AssetContainer, createHelperScene, type Node, Vector3 } from "korvale";
import { Blend, Box } from "lucide-react";
import { loadImportedSceneFile } from "../loader/import.ts";
import "../loader/readers.ts";
import { createObjects } from "../editor/edits/create-objects.ts";
import { expectArrival } from "../editor/edits/late-arrival.ts";
import type { Editor } from "../editor/main.tsx";
import { createWholeRecord } from "../project/export/node-record.ts";
import { wearOwnFiles } from "../project/load/material-asset.ts";
import { reloadMeshes } from "../project/reload/meshes.ts";
import { isCamera } from "../tools/guards/nodes.ts";
import { getAssetName } from "../tools/project-configuration.ts";
import { isAsset } from "./index.ts";
import type { AssetKind, DropTarget } from "./kind.ts";
import { convertibleThumbnail, convertSelected } from "./thumbnails/conversion.tsx";
import { icon } from "./thumbnails/icons.tsx";
import { renderedThumbnail } from "./thumbnails/rendered-thumbnail.tsx";
import { openModelViewer } from "./viewers/open.ts";

export const model: AssetKind = {
	Thumbnail: convertibleThumbnail(renderedThumbnail("mesh", icon(Box))),
	getMenu: ({ editor }) => [
		[{ text: "Convert to .korvale", run: () => convertSelected(editor, "model", (path) => convert(editor, path)) }],
	],
	drop: dropModel,
	reload: { type: "mesh", fromFile: (editor, path) => reloadMeshes(editor, getAssetName(path), path) },
	open: (editor, path) => openModelViewer(editor, path),
};

export const korvale = model;

export const gltf = model;

export const blend: AssetKind = { Thumbnail: icon(Blend) };

/** Its topmost objects: what is below them goes along. */
function listRoots({ meshes, transformNodes, lights, cameras }: AssetContainer): Node[] {
	return [...meshes, ...transformNodes, ...lights, ...cameras].filter(({ parent }) => parent === null);
}

async function dropModel(editor: Editor, path: string, target: DropTarget): Promise<void> {
	const { point, isRemote } = target;
	// Called before the import is awaited, so that it meets the editor as it is at the moment of
	// the drop.
	const arrival = expectArrival(editor);
	const loaded = await editor.layout.preview.importSceneFile(path, isRemote);
	if (loaded && isAsset(path, "korvale")) {
		await wearOwnFiles(loaded.scene, loaded.materials);
	}
	const roots = loaded ? listRoots(loaded) : [];
	// Adding the point keeps a root's own offset: one loaded at (1, 0, 0) and dropped at (5, 0, 2)
	// ends at (6, 0, 2). Roots without a position vector stay as loaded.
	for (const root of roots) {
		// A camera alone was taken along for what it shows.
		if (point && !(roots.length === 1 && isCamera(root)) && "position" in root && root.position instanceof Vector3) {
			root.position.addInPlace(point);
		}
	}
	if (roots.length > 0) {
		createObjects(editor, () => roots, arrival, target);
	}
}

/** Writes the model in the engine's own format beside the file. If it can't be loaded, the user is told and no file is written. */
async function convert(editor: Editor, path: string): Promise<void> {
	const { engine } = editor.layout.preview;
	if (!engine) {
		return;
	}
	const scene = createHelperScene(engine);
	try {
		if (await loadImportedSceneFile(scene, path, editor)) {
			// The ending is appended, not exchanged: "car.glb" becomes "car.glb.korvale".
			await files.write(`${path}.korvale`, JSON.stringify(await createWholeRecord(scene)));
		}
	} finally {
		// The helper scene sits on the preview's engine, so it has to go even when loading or
		// writing throws.
		scene.dispose();
	}
}
