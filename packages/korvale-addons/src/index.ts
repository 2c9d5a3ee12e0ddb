// What some games need beside the engine: navigation (path finding). Nothing here loads Recast before somebody
// asks for it.

export { isNavMeshData, isTileCacheData } from "./navigation/data.ts";
export { createNavMeshDebugMesh } from "./navigation/debugMesh.ts";
export { generatePlainNavMesh } from "./navigation/generate.ts";
export { loadNavigationLibrary, type NavigationLibrary } from "./navigation/library.ts";
export {
	type BoxShape,
	type CylinderShape,
	countObstacleSlots,
	type NavigationObstacle,
	type ObstacleShape,
} from "./navigation/obstacles.ts";
export {
	getNavigationSizes,
	type NavigationParameters,
	type NavigationSizes,
	toTileCacheConfiguration,
} from "./navigation/parameters.ts";
export { endTogether, type NavigationMesh, NavigationPlugin } from "./navigation/plugin.ts";
export { createNavMeshQuery } from "./navigation/query.ts";
export { measureObstacle, type StoredObstacle, toObstacleShape } from "./navigation/storedObstacle.ts";
export { getWorldTriangles, type MeshInWorld, type WorldTriangles } from "./navigation/triangles.ts";
export { bringUpToDate } from "./navigation/updates.ts";
