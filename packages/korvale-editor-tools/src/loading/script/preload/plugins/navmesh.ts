// Imported by games for its effect: scripts may name ".navmesh" folders as values.
import { ResolveUrl } from "korvale";
import { registerScriptAssetLoader } from "../../../../scripts/script-assets.ts";

// Games that have no navigation mesh load nothing of Recast.
registerScriptAssetLoader(".navmesh", async ({ scene, rootUrl, path }) => {
	const { loadNavMesh } = await import("../../../../navigation.ts");
	const navigation = await loadNavMesh(ResolveUrl(path, rootUrl), scene);
	// Recast frees nothing by itself, and outlives the game where that is played in the editor.
	const end = () => navigation.dispose();
	scene.isDisposed ? end() : scene.onDisposeObservable.addOnce(end);
	return navigation;
});
