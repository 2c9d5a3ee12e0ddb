import type { NavMesh, TileCache } from "@recast-navigation/core";

/** Each step rebuilds up to 64 tiles; a level hardly has more than this many steps waiting. */
const maxSteps = 10_000;

/** Lets the navigation mesh follow all obstacles that have come and gone. */
export function bringUpToDate(tileCache: TileCache, navMesh: NavMesh): void {
	for (let step = 0; step < maxSteps; step++) {
		const { success, upToDate } = tileCache.update(navMesh);
		if (!success || upToDate) {
			return;
		}
	}
}
