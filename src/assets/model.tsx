import { files } from "desktop-shell/page";
import { Scene, SceneSerializer } from "korvale";
import { Blend, Box } from "lucide-react";
import { loadImportedSceneFile } from "../loader/import.ts";
import "../loader/readers.ts";
import type { Editor } from "../editor/main.tsx";
import type { AssetKind } from "./kind.ts";
import { convertSelected, pictureOfConvertible } from "./pictures/conversion.tsx";
import { drawnPicture } from "./pictures/drawn-picture.tsx";
import { icon } from "./pictures/pictures.tsx";
import { openModelViewer } from "./viewers/open.ts";

export const model: AssetKind = {
	Picture: pictureOfConvertible(drawnPicture("mesh", icon(Box))),
	getMenu: ({ editor }) => [
		[{ text: "Convert to .korvale", run: () => convertSelected(editor, "model", (path) => convert(editor, path)) }],
	],
	open: (editor, path) => openModelViewer(editor, path),
};

export const blend: AssetKind = { Picture: icon(Blend) };

/** Writes the engine's own form beside the file. A model that doesn't load, of which the user hears, leaves no empty one. */
async function convert(editor: Editor, path: string): Promise<void> {
	const { engine } = editor.layout.preview;
	if (!engine) {
		return;
	}
	const scene = new Scene(engine);
	try {
		if (await loadImportedSceneFile(scene, path, editor)) {
			await files.write(`${path}.korvale`, JSON.stringify(await SceneSerializer.SerializeAsync(scene)));
		}
	} finally {
		scene.dispose();
	}
}
