import { files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { findAvailableFilename } from "../../tools/fs.ts";

/** Creates a scene for objects that were added while none was open, since they couldn't be saved otherwise. */
export async function openNewScene(editor: EditorWindow): Promise<void> {
	const assets = paths.join(paths.dirname(editor.state.projectPath!), "assets");
	const scenePath = paths.join(assets, await findAvailableFilename(assets, "New Scene", ".scene"));
	await files.createFolder(scenePath);
	editor.layout.preview.loadedScenePath = scenePath;
	await new Promise<void>((resolve) => editor.setState({ lastOpenedScenePath: scenePath }, resolve));
}
