// Games import this module for its side effect: scripts can then have ".gui" files as values.
import { LoadFile, ResolveUrl } from "korvale";
import { showGui } from "../../../../guis.ts";
import { registerScriptAssetLoader } from "../../../../scripts/script-assets.ts";

registerScriptAssetLoader(".gui", async ({ scene, rootUrl, path }) => {
	const record = JSON.parse(new TextDecoder().decode(await LoadFile(ResolveUrl(path, rootUrl))));
	return showGui({ ...record, name: record.name ?? path }, scene, rootUrl);
});
