import { files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { findAvailableFilename } from "../../tools/fs.ts";

/** Objects that were made while no scene was open would end with the window. They get a scene, which is open from now on. */
export async function openNewScene(editor: EditorWindow): Promise<void> {
	const assets = paths.join(paths.dirname(editor.state.projectPath!), "assets");
	const scenePath = paths.join(assets, await findAvailableFilename(assets, "New Scene", ".scene"));
	await files.createFolder(scenePath);
	editor.layout.preview.loadedScenePath = scenePath;
	await new Promise<void>((resolve) => editor.setState({ lastOpenedScenePath: scenePath }, resolve));
}
