// Imported by games for its effect: scripts may name ".gui" files as values.
import { LoadFile } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import { registerScriptAssetLoader } from "../../../../scripts/script-assets.ts";

registerScriptAssetLoader(".gui", async ({ scene, rootUrl, path }) => {
	const { name, content } = JSON.parse(new TextDecoder().decode(await LoadFile(rootUrl + path)));
	const gui = AdvancedDynamicTexture.CreateFullscreenUI(name ?? path, true, scene);
	gui.parseContent(content, (url) => (/^([a-z][a-z0-9+.-]*:|\/)/i.test(url) ? url : rootUrl + url));
	return gui;
});
