/*
 * Handles model files: a thumbnail for the tile, a viewer on opening, and a menu line that
 * converts the selected ones to `.korvale`. Each conversion loads the model into a scene of its
 * own on the preview's engine, serializes that scene and throws it away.
 */
import { files } from "desktop-shell/page";
import { Scene, SceneSerializer } from "korvale";
import { Box } from "lucide-react";
import { loadImportedSceneFile } from "../../../../loader/import.ts";
import type { Editor } from "../../../main.tsx";
import type { AssetKind } from "../asset-kind.ts";
import { openModelViewer } from "../viewers/open.ts";
import { convertSelected, pictureOfConvertible } from "./conversion.tsx";
import { drawnPicture } from "./drawn-picture.tsx";
import { icon } from "./pictures.tsx";

export const modelFile: AssetKind = {
	extensions: [
		...[".glb", ".gltf", ".korvale", ".fbx", ".ply", ".sog", ".spz", ".splat"],
		...[".x", ".dae", ".dxf", ".b3d", ".stl", ".3ds", ".obj", ".lwo", ".ms3d"],
	],
	Picture: pictureOfConvertible(drawnPicture("mesh", icon(Box))),
	getMenu: ({ editor }) => [
		[{ text: "Convert to .korvale", run: () => convertSelected(editor, modelFile, (path) => convert(editor, path)) }],
	],
	open: (editor, path) => openModelViewer(editor, path),
};

/** Writes the engine's own form beside the file. A model that doesn't load, of which the user hears, leaves no empty one. */
async function convert(editor: Editor, path: string): Promise<void> {
	const { engine } = editor.layout.preview;
	if (!engine) {
		return;
	}
	const scene = new Scene(engine);
	try {
		// The old ending stays in the name: "house.glb" gives "house.glb.korvale", so "house.obj"
		// beside it doesn't claim the same file.
		if (await loadImportedSceneFile(scene, path, editor)) {
			await files.write(`${path}.korvale`, JSON.stringify(await SceneSerializer.SerializeAsync(scene)));
		}
	} finally {
		// Runs after a failed load or write too; otherwise the temporary scene would stay with the
		// engine that the preview goes on using.
		scene.dispose();
	}
}
