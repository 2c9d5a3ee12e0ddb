import type { NavMesh, NavMeshQuery } from "@recast-navigation/core";
import type { NavigationLibrary } from "./library.ts";

/** How many polygons a search can look at. With Recast's default, which is the lower one, a path through a town ends on the way. */
const nodes = { min: 2048, max: 65_535 };
/** The same for the path itself. */
const maxPathPolys = 2048;

/**
 * How far around a point to search for the navigation mesh, in scene units. Recast's default of 1 is meant for metres: in
 * centimetres, there would be no path from a point slightly beside or above the mesh.
 */
const reach = 100;

/** Obstacles that come later cut polygons in several. */
function countNodes(navMesh: NavMesh): number {
	let count = 0;
	for (let index = 0; index < navMesh.getMaxTiles(); index++) {
		count += 2 * (navMesh.getTile(index).header()?.polyCount() ?? 0);
	}
	return Math.min(nodes.max, Math.max(nodes.min, count));
}

export function createNavMeshQuery(library: Pick<NavigationLibrary, "NavMeshQuery">, navMesh: NavMesh): NavMeshQuery {
	const query = new library.NavMeshQuery(navMesh, { maxNodes: countNodes(navMesh) });
	query.defaultQueryHalfExtents = { x: reach, y: reach, z: reach };
	const { computePath } = query;
	query.computePath = (start, end, options) =>
		computePath.call(query, start, end, { maxPathPolys, maxStraightPathPoints: maxPathPolys, ...options });
	return query;
}
