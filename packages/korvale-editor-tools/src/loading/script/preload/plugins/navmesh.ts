// Games import this module for its side effect: scripts can then have ".navmesh" folders as values.
import { ResolveUrl } from "korvale";
import { registerScriptAssetLoader } from "../../../../scripts/script-assets.ts";

// Imported here, so that games without a navigation mesh don't load Recast.
registerScriptAssetLoader(".navmesh", async ({ scene, rootUrl, path }) => {
	const { loadNavMesh } = await import("../../../../navigation.ts");
	return loadNavMesh(ResolveUrl(path, rootUrl), scene);
});
