// Imported by games for its effect: scripts may name ".navmesh" folders as values.
import { registerScriptAssetLoader } from "../../../../scripts/script-assets.ts";

// Games that have no navigation mesh load nothing of the navigation library.
registerScriptAssetLoader(".navmesh", async ({ rootUrl, path }) =>
	(await import("../../../../navigation.ts")).loadNavMesh(`${rootUrl}${path}`),
);
