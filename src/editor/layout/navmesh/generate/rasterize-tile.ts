/*
 * Builds the tile cache layers of one tile. The triangles in the run become a heightfield of solid
 * spans, whose walkable spans are filtered, compacted and eroded, then split into layers, each
 * compressed behind a header with its tile position. The run's objects are reused from tile to
 * tile, so its triangles must be filled before each call. Intermediate Recast objects are freed
 * here, while the returned arrays are left for the caller to destroy.
 */
import {
	allocCompactHeightfield,
	allocHeightfield,
	allocHeightfieldLayerSet,
	buildCompactHeightfield,
	buildHeightfieldLayers,
	buildTileCacheLayer,
	createHeightfield,
	Detour,
	erodeWalkableArea,
	filterLedgeSpans,
	filterLowHangingWalkableObstacles,
	filterWalkableLowHeightSpans,
	freeCompactHeightfield,
	freeHeightfield,
	freeHeightfieldLayerSet,
	getHeightfieldLayerAreas,
	getHeightfieldLayerCons,
	getHeightfieldLayerHeights,
	type IntArray,
	markWalkableTriangles,
	Raw,
	type RawModule,
	type RecastBuildContext,
	type RecastCompactHeightfield,
	type RecastHeightfieldLayer,
	rasterizeTriangles,
	statusFailed,
	TileCacheData,
	TriangleAreasArray,
	type UnsignedCharArray,
	type VerticesArray,
} from "@recast-navigation/core";
import type { Corner, TileCachePlan } from "./tile-cache-plan.ts";

/**
 * Can change the walkable areas of a tile before its layers are built. `lower` and `upper` are the corners of the tile including
 * its borders.
 */
export type MarkTileAreas = (context: RecastBuildContext, heightfield: RecastCompactHeightfield, lower: Corner, upper: Corner) => void;

/** The data that all tiles of a generation share. */
export interface TileRun extends TileCachePlan {
	context: RecastBuildContext;
	vertices: InstanceType<typeof VerticesArray>;
	/** The triangles of the current tile. */
	triangles: IntArray;
	compressor: RawModule.RecastFastLZCompressor;
	markTileAreas?: MarkTileAreas | undefined;
}

/**
 * `tileY` counts along Z. With a lowest X of 0, a tile size of 10 and a border of 2, tile 1 spans
 * X from 8 to 22, overlapping its neighbours. Only the lower height varies by tile; the upper one
 * is that of the whole mesh.
 */
function getTileBounds({ bounds: [lowest, highest], grid }: TileRun, tileX: number, tileY: number, floor: number): [Corner, Corner] {
	const { tileWorldSize: size, borderWorldSize: border } = grid;
	return [
		[lowest[0] + tileX * size - border, floor, lowest[2] + tileY * size - border],
		[lowest[0] + (tileX + 1) * size + border, highest[1], lowest[2] + (tileY + 1) * size + border],
	];
}

/**
 * The compressed layers of the tile with the triangles in `run.triangles`. Empty if Recast can't build it. `floor` is the tile's
 * lowest height.
 */
export function rasterizeTileLayers(run: TileRun, tileX: number, tileY: number, floor: number): UnsignedCharArray[] {
	const { context, vertices, triangles, rcConfig, markTileAreas } = run;
	const { walkableClimb, walkableHeight } = rcConfig;
	const [lower, upper] = getTileBounds(run, tileX, tileY, floor);
	// These live in WebAssembly memory, which the garbage collector doesn't reclaim, so every exit
	// below has to pass through `finally`.
	const heightfield = allocHeightfield();
	const compact = allocCompactHeightfield();
	const layerSet = allocHeightfieldLayerSet();
	const areas = new TriangleAreasArray();
	try {
		if (!createHeightfield(context, heightfield, rcConfig.width, rcConfig.height, lower, upper, rcConfig.cs, rcConfig.ch)) {
			return [];
		}
		// Both arrays are flat: three indices per triangle, three coordinates per vertex.
		const count = triangles.size / 3;
		const vertexCount = vertices.size / 3;
		areas.resize(count);
		// Marking only writes the areas of walkable triangles. The steep ones must already be 0,
		// which means not walkable. The view is taken after resizing, since that can move the
		// memory.
		areas.getHeapView().fill(0);
		markWalkableTriangles(context, rcConfig.walkableSlopeAngle, vertices, vertexCount, triangles, count, areas);
		if (!rasterizeTriangles(context, vertices, vertexCount, triangles, areas, count, heightfield, walkableClimb)) {
			return [];
		}
		// This makes low obstacles such as kerbs walkable again, so it has to precede the ledge
		// filter, whose verdict it would otherwise override.
		filterLowHangingWalkableObstacles(context, walkableClimb, heightfield);
		filterLedgeSpans(context, walkableHeight, walkableClimb, heightfield);
		filterWalkableLowHeightSpans(context, walkableHeight, heightfield);
		if (
			!buildCompactHeightfield(context, walkableHeight, walkableClimb, heightfield, compact) ||
			!erodeWalkableArea(context, rcConfig.walkableRadius, compact)
		) {
			return [];
		}
		// After erosion, so that marked areas aren't shrunk by the agent's radius, and before the
		// layers take over the areas.
		markTileAreas?.(context, compact, lower, upper);
		// The border has served the filters and the erosion by now, and the layers leave it out.
		if (!buildHeightfieldLayers(context, compact, rcConfig.borderSize, walkableHeight, layerSet)) {
			return [];
		}
		// Compression finishes before `finally` frees the layer set that these layers belong to.
		return compressLayers(
			Array.from({ length: layerSet.nlayers() }, (_, index) => layerSet.layers(index)),
			run.compressor,
			tileX,
			tileY,
		);
	} finally {
		areas.destroy();
		freeHeightfieldLayerSet(layerSet);
		freeCompactHeightfield(compact);
		freeHeightfield(heightfield);
	}
}

/** Returns no layers at all if one of them can't be compressed. */
function compressLayers(
	layers: RecastHeightfieldLayer[],
	compressor: RawModule.RecastFastLZCompressor,
	tileX: number,
	tileY: number,
): UnsignedCharArray[] {
	const compressed: UnsignedCharArray[] = [];
	for (const [index, layer] of layers.entries()) {
		const data = compressLayer(layer, compressor, [tileX, tileY, index]);
		if (!data) {
			// The caller never receives these, so nobody else could destroy them.
			for (const former of compressed) {
				former.destroy();
			}
			return [];
		}
		compressed.push(data);
	}
	return compressed;
}

function compressLayer(
	layer: RecastHeightfieldLayer,
	compressor: RawModule.RecastFastLZCompressor,
	[tileX, tileY, index]: [number, number, number],
): UnsignedCharArray | null {
	const header = new Raw.dtTileCacheLayerHeader();
	header.magic = Detour.DT_TILECACHE_MAGIC;
	header.version = Detour.DT_TILECACHE_VERSION;
	header.tx = tileX;
	header.ty = tileY;
	// Tells apart the layers that lie above each other at the same tile position.
	header.tlayer = index;
	const [lower, upper] = [layer.bmin(), layer.bmax()];
	for (const [axis, name] of (["x", "y", "z"] as const).entries()) {
		header.set_bmin(axis, lower[name]);
		header.set_bmax(axis, upper[name]);
	}
	for (const name of ["width", "height", "minx", "maxx", "miny", "maxy", "hmin", "hmax"] as const) {
		header[name] = layer[name]();
	}
	const parts = [getHeightfieldLayerHeights(layer), getHeightfieldLayerAreas(layer), getHeightfieldLayerCons(layer)] as const;
	const data = new TileCacheData();
	const failed = statusFailed(buildTileCacheLayer(compressor, header, ...parts, data));
	// The compressed data is a separate buffer, so the inputs can go whether or not it succeeded.
	for (const part of parts) {
		part.destroy();
	}
	Raw.destroy(header);
	if (failed) {
		data.destroy();
		return null;
	}
	return data;
}
