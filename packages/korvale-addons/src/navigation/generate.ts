/*
 * Turns scene meshes into a Recast navigation mesh with its query, either with a tile cache for
 * obstacles or without one. Both ways merge the meshes into world triangles first, and a failed
 * generation throws, so the plug-in goes on holding its previous mesh.
 */
import type { AbstractMesh } from "korvale";
import type { NavigationLibrary } from "./library.ts";
import { type NavigationParameters, toTileCacheConfiguration } from "./parameters.ts";
import type { NavigationMesh } from "./plugin.ts";
import { createNavMeshQuery } from "./query.ts";
import { getWorldTriangles, type MeshInWorld } from "./triangles.ts";

/** A navigation mesh that takes no obstacles. */
export function generatePlainNavMesh(
	library: NavigationLibrary,
	meshes: readonly (AbstractMesh | MeshInWorld)[],
	parameters: NavigationParameters,
): NavigationMesh {
	const { positions, indices } = getWorldTriangles(meshes, parameters);
	// The solo generator gets the configuration without the three keys that concern tile caches.
	const { maxObstacles: _, expectedLayersPerTile: __, tileCacheMeshProcess: ___, ...configuration } = toTileCacheConfiguration(parameters);
	const generated = library.generateSoloNavMesh(positions, indices, configuration);
	if (!generated.success) {
		throw new Error(generated.error);
	}
	return { navMesh: generated.navMesh, navMeshQuery: createNavMeshQuery(library, generated.navMesh) };
}

/** The plug-in's default generator, which is Recast's own. It blocks the main thread until it is complete. */
export function generateNavMesh(
	library: NavigationLibrary,
	meshes: readonly (AbstractMesh | MeshInWorld)[],
	parameters: NavigationParameters,
): NavigationMesh {
	// A missing number counts as 0 here. The plug-in's `createNavMesh` fills in its default
	// before, so through it only an explicit 0 leads to the plain mesh.
	if (!parameters.maxObstacles) {
		return generatePlainNavMesh(library, meshes, parameters);
	}
	const { positions, indices } = getWorldTriangles(meshes, parameters);
	const generated = library.generateTileCache(positions, indices, toTileCacheConfiguration(parameters));
	if (!generated.success) {
		throw new Error(generated.error);
	}
	const { navMesh, tileCache } = generated;
	return { navMesh, tileCache, navMeshQuery: createNavMeshQuery(library, navMesh) };
}
