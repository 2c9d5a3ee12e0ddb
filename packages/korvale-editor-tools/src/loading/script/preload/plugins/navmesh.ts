// Imported by games for its effect: scripts may name ".navmesh" folders as values.
import { LoadFile } from "korvale";
import { registerScriptAssetLoader } from "../../../../scripts/script-assets.ts";

/** The settings of a navigation mesh, and its bytes as the navigation library reads them. */
registerScriptAssetLoader(".navmesh", async ({ rootUrl, path }) => ({
	configuration: JSON.parse(new TextDecoder().decode(await LoadFile(`${rootUrl}${path}/config.json`))),
	navMesh: new Uint8Array(await LoadFile(`${rootUrl}${path}/navmesh.bin`)),
}));
