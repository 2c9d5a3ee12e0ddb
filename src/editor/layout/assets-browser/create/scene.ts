/*
 * Asks for a name, writes a scene folder with its configuration and preview picture through
 * `createAsset`, then offers to open it.
 */
import { application, files, paths } from "desktop-shell/page";
import type { Scene } from "korvale";
import { toJson } from "../../../../assets/new-asset.ts";
import { isPlainName } from "../../../../tools/assets/file-name.ts";
import { showConfirm, showPrompt } from "../../../../ui/dialog.tsx";
import { openScene } from "../../../open-scene.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { createAsset } from "./create.ts";

/** A scene folder that nobody has opened yet: the loader puts a first box, ground and sun into it. */
export async function addScene(browser: EditorAssetsBrowser): Promise<void> {
	const { editor } = browser.props;
	const name = await showPrompt("Scene Name", "Enter the name of the new scene", "New Scene");
	// A cancelled prompt and a blank name both end quietly; only a name that isn't plain is an
	// error.
	if (!name?.trim()) {
		return;
	}
	if (!isPlainName(name)) {
		throw new Error(`"${name}" is no name for a folder`);
	}
	const path = await createAsset(browser, name, ".scene", async (path) => {
		const { scene, camera } = editor.layout.preview;
		// Built before the folder is created, so a failure while describing the preview's fog or
		// camera leaves no half-made folder behind. Both may be missing, hence the guards.
		const configuration = toJson({
			newScene: true,
			metadata: {},
			environment: { environmentIntensity: 1 },
			fog: scene && describeFog(scene),
			editorCamera: camera?.serialize(),
		});
		await files.createFolder(path);
		await files.write(paths.join(path, "config.json"), configuration);
		const picture = await files.read(paths.join(application.folder, "assets/new-scene-preview.png"));
		await files.write(paths.join(path, "preview.png"), picture);
	});
	if (await showConfirm("Open New Scene", "Do you want to open the new scene now?", { isHarmless: true })) {
		await openScene(editor, path, { isNew: true });
	}
}

function describeFog({ fogEnabled, fogMode, fogStart, fogEnd, fogDensity, fogColor }: Scene) {
	// The color goes into the configuration as an array, the other values as they are.
	return { fogEnabled, fogMode, fogStart, fogEnd, fogDensity, fogColor: fogColor.asArray() };
}
