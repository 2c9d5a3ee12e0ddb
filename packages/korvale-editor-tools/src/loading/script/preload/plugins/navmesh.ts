// Games import this module for its side effect: scripts can then have ".navmesh" folders as values.
import { ResolveUrl } from "korvale";
import { registerScriptAssetLoader } from "../../../../scripts/script-assets.ts";

// Imported here, so that games without a navigation mesh don't load Recast.
registerScriptAssetLoader(".navmesh", async ({ scene, rootUrl, path }) => {
	const { loadNavMesh } = await import("../../../../navigation.ts");
	const navigation = await loadNavMesh(ResolveUrl(path, rootUrl), scene);
	// Recast doesn't free its memory by itself, and in the editor's play mode it outlives the game.
	const end = () => navigation.dispose();
	scene.isDisposed ? end() : scene.onDisposeObservable.addOnce(end);
	return navigation;
});
