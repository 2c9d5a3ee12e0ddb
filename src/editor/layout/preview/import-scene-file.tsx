import { paths } from "desktop-shell/page";
import type { AssetContainer } from "korvale";
import { createRef } from "react";
import { isAsset } from "../../../assets/index.ts";
import { loadImportedSceneFile, type OnMissing } from "../../../loader/import.ts";
import { remoteExtensions, tryConvertSceneFile } from "../../../loader/model-converter/remote.ts";
import { rewriteReferences } from "../../../project/moves/rewrite-references.ts";
import { reloadChangedImages } from "../../../project/reload/changed-images.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { toast } from "../../../ui/toaster.tsx";
import type { Editor } from "../../main.tsx";
import { EditorPreviewConvertProgress } from "./convert-progress.tsx";

/**
 * Brings a model or scene file into the edited scene. `isRemote`: the converter service reads it, if it can. Null when the
 * import fails, which the user is then told.
 */
export async function importSceneFile(
	editor: Editor,
	absolutePath: string,
	isRemote: boolean,
	onMissing?: OnMissing,
): Promise<AssetContainer | null> {
	const { preview } = editor.layout;
	const { scene } = preview;
	const path = isRemote ? await convertRemotely(editor, absolutePath) : absolutePath;
	const hide = preview.showInformation(`Importing scene "${paths.basename(path)}"...`);
	try {
		if (isAsset(path, "gltf") && projectConfiguration.path) {
			// After a move, the model may still name its textures by their old paths. An earlier session may have ended before it replaced them.
			await rewriteReferences(editor, paths.dirname(projectConfiguration.path));
		}
		const loaded = scene && !scene.isDisposed ? await loadImportedSceneFile(scene, path, editor, onMissing) : null;
		if (loaded) {
			// It shares images with the rest of the scene, which may show an older version of a file.
			void reloadChangedImages(scene!);
		}
		return loaded;
	} finally {
		hide();
	}
}

async function convertRemotely({ layout }: Editor, path: string): Promise<string> {
	if (!remoteExtensions.includes(paths.extname(path).toLowerCase())) {
		return path;
	}
	const notice = createRef<EditorPreviewConvertProgress>();
	const hide = layout.preview.showInformation(<EditorPreviewConvertProgress ref={notice} absolutePath={path} />);
	const converted = await tryConvertSceneFile(path, (value) => notice.current?.setState({ value }));
	hide();
	if (!converted) {
		toast.error("Failed to convert the file. Fallback on local Assimp loader.");
	}
	return converted || path;
}
