import { calcGridSize, createRcConfig, type RawModule, type RecastConfig } from "@recast-navigation/core";
import { dtIlog2, dtNextPow2, type TileCacheGeneratorConfig, tileCacheGeneratorConfigDefaults } from "@recast-navigation/generators";
import type { TileGrid } from "./tiles-triangles.ts";

export type Corner = [number, number, number];
export type Bounds = [lowest: Corner, highest: Corner];
export type GeneratorConfiguration = Partial<TileCacheGeneratorConfig & RecastConfig>;

/** References of polygons share 22 bits between tile and polygon; this many tiles leave 256 polygons to each. */
const maxTileBits = 14;
export const maxTiles = 1 << maxTileBits;
const referenceBits = 22;

/** What is known of a navigation mesh before its first tile. */
export interface TileCachePlan {
	bounds: Bounds;
	/** Destroy it with the run. Its width and height are those of one tile with its borders. */
	rcConfig: RawModule.rcConfig;
	grid: TileGrid;
	maxObstacles: number;
	/** In the tile cache: each tile has room for several floors. */
	maxLayers: number;
	maxTiles: number;
	maxPolys: number;
}

export function planTileCache(configuration: GeneratorConfiguration, bounds: Bounds): TileCachePlan {
	const { expectedLayersPerTile, maxObstacles, ...recast } = { ...tileCacheGeneratorConfigDefaults, ...configuration };
	const rcConfig = createRcConfig(recast);
	const { width, height } = calcGridSize(...bounds, rcConfig.cs);
	rcConfig.minRegionArea **= 2;
	rcConfig.mergeRegionArea **= 2;
	rcConfig.detailSampleDist = recast.detailSampleDist < 0.9 ? 0 : recast.cs * recast.detailSampleDist;
	rcConfig.detailSampleMaxError = rcConfig.ch * rcConfig.detailSampleMaxError;
	const { tileSize, cs } = rcConfig;
	// Enough for what erosion takes away, and for what a tile must see of its neighbours.
	rcConfig.borderSize = rcConfig.walkableRadius + 3;
	rcConfig.width = tileSize + 2 * rcConfig.borderSize;
	rcConfig.height = rcConfig.width;
	const grid = {
		origin: bounds[0],
		width: Math.floor((width + tileSize - 1) / tileSize),
		height: Math.floor((height + tileSize - 1) / tileSize),
		tileWorldSize: tileSize * cs,
		borderWorldSize: rcConfig.borderSize * cs,
	};
	// The navigation mesh has room for no more tiles, however far the level reaches.
	const maxLayers = Math.min(maxTiles, grid.width * grid.height) * expectedLayersPerTile;
	const tileBits = Math.min(maxTileBits, dtIlog2(dtNextPow2(maxLayers)));
	return { bounds, rcConfig, grid, maxObstacles, maxLayers, maxTiles: 1 << tileBits, maxPolys: 1 << (referenceBits - tileBits) };
}
