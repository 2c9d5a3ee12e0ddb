import { files, paths } from "desktop-shell/page";
import { Scene, SceneSerializer } from "korvale";
import { Box } from "lucide-react";
import { loadImportedSceneFile } from "../../../../loader/import.ts";
import { SpinnerUIComponent } from "../../../../ui/spinner.tsx";
import type { Editor } from "../../../main.tsx";
import type { AssetKind, AssetProps } from "../asset-kind.ts";
import { openModelViewer } from "../viewers/open.ts";
import { drawnPicture } from "./drawn-picture.tsx";
import { icon } from "./pictures.tsx";

export const modelFile: AssetKind = {
	extensions: [
		...[".glb", ".gltf", ".korvale", ".fbx", ".ply", ".sog", ".spz", ".splat"],
		...[".x", ".dae", ".dxf", ".b3d", ".stl", ".3ds", ".obj", ".lwo", ".ms3d"],
	],
	Picture: ModelPicture,
	getMenu: ({ editor }) => [[{ text: "Convert to .korvale", run: () => convertSelected(editor) }]],
	open: (editor, path) => openModelViewer(editor, path),
};

/** Files that are being converted, in this window. */
const converted = new Set<string>();

function ModelPicture(asset: AssetProps) {
	return converted.has(asset.path) ? <SpinnerUIComponent width={50} wrapperClass="m-auto" /> : <ModelIcon {...asset} />;
}

const ModelIcon = drawnPicture("mesh", icon(Box));

async function convertSelected(editor: Editor): Promise<void> {
	const { assets } = editor.layout;
	const isModel = (path: string) => modelFile.extensions.includes(paths.extname(path).toLowerCase());
	const started = assets.state.selectedKeys.filter((path) => isModel(path) && !converted.has(path));
	await Promise.all(
		started.map(async (path) => {
			converted.add(path);
			void assets.refresh();
			try {
				await convert(editor, path);
			} catch (error) {
				assets.report(`"${paths.basename(path)}" could not be converted`, error);
			} finally {
				converted.delete(path);
				void assets.refresh();
			}
		}),
	);
}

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
