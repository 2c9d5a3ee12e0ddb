import { calcGridSize, createRcConfig, type RawModule, type RecastConfig } from "@recast-navigation/core";
import { dtIlog2, dtNextPow2, type TileCacheGeneratorConfig, tileCacheGeneratorConfigDefaults } from "@recast-navigation/generators";
import type { TileGrid } from "./tiles-triangles.ts";

export type Corner = [number, number, number];
export type Bounds = [lowest: Corner, highest: Corner];
export type GeneratorConfiguration = Partial<TileCacheGeneratorConfig & RecastConfig>;

/** A reference to a polygon has 22 bits for the indices of tile and polygon. With 14 bits for tiles, each tile can have 256 polygons. */
const maxTileBits = 14;
export const maxTiles = 1 << maxTileBits;
const referenceBits = 22;

/** The dimensions of a navigation mesh, computed before its first tile is built. */
export interface TileCachePlan {
	bounds: Bounds;
	/** To be destroyed after the generation. Its width and height are those of one tile including its borders. */
	rcConfig: RawModule.rcConfig;
	grid: TileGrid;
	maxObstacles: number;
	/** The capacity of the tile cache, with many floors for each tile. */
	maxLayers: number;
	maxTiles: number;
	maxPolys: number;
}

/** Detour builds no more of them for a tile. */
const expectedLayers = 32;

export function planTileCache(configuration: GeneratorConfiguration, bounds: Bounds): TileCachePlan {
	const { expectedLayersPerTile, maxObstacles, ...recast } = {
		...tileCacheGeneratorConfigDefaults,
		expectedLayersPerTile: expectedLayers,
		...configuration,
	};
	const rcConfig = createRcConfig(recast);
	const { width, height } = calcGridSize(...bounds, rcConfig.cs);
	rcConfig.minRegionArea **= 2;
	rcConfig.mergeRegionArea **= 2;
	rcConfig.detailSampleDist = recast.detailSampleDist < 0.9 ? 0 : recast.cs * recast.detailSampleDist;
	rcConfig.detailSampleMaxError = rcConfig.ch * rcConfig.detailSampleMaxError;
	const { tileSize, cs } = rcConfig;
	// The borders must contain the cells that erosion removes, and some of the neighbouring tiles.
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
	// A navigation mesh can't have more tiles, even if the grid is larger.
	const maxLayers = Math.min(maxTiles, grid.width * grid.height) * expectedLayersPerTile;
	const tileBits = Math.min(maxTileBits, dtIlog2(dtNextPow2(maxLayers)));
	return { bounds, rcConfig, grid, maxObstacles, maxLayers, maxTiles: 1 << tileBits, maxPolys: 1 << (referenceBits - tileBits) };
}
