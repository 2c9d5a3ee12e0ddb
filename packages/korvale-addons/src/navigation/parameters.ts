import type { RecastConfig } from "@recast-navigation/core";
import type { TileCacheGeneratorConfig } from "@recast-navigation/generators";

/** Heights and widths of whoever walks count cells, slopes degrees, cells units of the scene. */
export interface NavigationParameters extends Partial<RecastConfig> {
	expectedLayersPerTile?: number;
	/** 0 for a navigation mesh that takes no obstacles. */
	maxObstacles?: number;
	bounds?: TileCacheGeneratorConfig["bounds"];
	tileCacheMeshProcess?: TileCacheGeneratorConfig["tileCacheMeshProcess"];
	/** The triangles are wound as the library wants them already. */
	doNotReverseIndices?: boolean;
	keepIntermediates?: boolean;
}

/** What the generators understand. Keys without a value take their defaults. */
export function toTileCacheConfiguration(parameters: NavigationParameters): Partial<TileCacheGeneratorConfig> {
	const { doNotReverseIndices: _, keepIntermediates: __, ...configuration } = parameters;
	return Object.fromEntries(Object.entries(configuration).filter(([, value]) => value !== undefined && value !== null));
}
