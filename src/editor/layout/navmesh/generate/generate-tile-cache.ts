// Builds a navigation mesh that supports obstacles, with the same steps as Recast's own generator. That one sorts all triangles
// again at each level of a tree, and omits some where they are dense. This one lists the triangles of each tile, yields to the
// event loop, and allows changes to the walkable areas.

import {
	DetourTileCacheParams,
	IntArray,
	NavMesh,
	NavMeshParams,
	Raw,
	type RawModule,
	RecastBuildContext,
	statusFailed,
	TileCache,
	VerticesArray,
	vec3,
} from "@recast-navigation/core";
import { createDefaultTileCacheMeshProcess } from "@recast-navigation/generators";
import { endTogether } from "korvale-addons";
import { Slices } from "../../../../tools/slices.ts";
import { type MarkTileAreas, rasterizeTileLayers, type TileRun } from "./rasterize-tile.ts";
import { type Bounds, type GeneratorConfiguration, maxTiles, planTileCache, type TileCachePlan } from "./tile-cache-plan.ts";
import { getTilesTriangles, hasMoreTiles, listGround, type TilesTriangles } from "./tiles-triangles.ts";

export interface TileCacheGeneratorOptions {
	/** Called with the finished fraction, from 0 to 1. */
	onProgress?: (progress: number) => void;
	markTileAreas?: MarkTileAreas | undefined;
}

export interface TileCacheResult {
	navMesh: NavMesh;
	/** To be destroyed together with the navigation mesh. */
	tileCache: TileCache;
}

/** Milliseconds. */
const maxSlice = 50;

const tooManyTiles = () =>
	new Error(
		`The level needs more than ${maxTiles.toLocaleString("en")} tiles, and a navigation mesh has no room for them. Use larger cells, or leave out meshes that reach far.`,
	);

export async function generateTileCache(
	positions: ArrayLike<number>,
	indices: ArrayLike<number>,
	navMeshGeneratorConfig: GeneratorConfiguration = {},
	{ onProgress, markTileAreas }: TileCacheGeneratorOptions = {},
): Promise<TileCacheResult> {
	const slices = new Slices(maxSlice);
	const owned: { destroy(): void }[] = [];
	const own = <T extends { destroy(): void }>(thing: T): T => {
		owned.push(thing);
		return thing;
	};
	try {
		const context = own(new RecastBuildContext());
		const vertices = own(new VerticesArray());
		vertices.copy(positions as Float32Array); // any list of numbers will do
		const triangles = own(new IntArray());
		const planWithin = (bounds: Bounds) => {
			const plan = planTileCache(navMeshGeneratorConfig, bounds);
			own({ destroy: () => Raw.destroy(plan.rcConfig) });
			return plan;
		};
		let plan = planWithin(navMeshGeneratorConfig.bounds ?? measure(positions, indices));
		await slices.yieldIfDue();
		if (countTiles(plan) > maxTiles) {
			// Triangles that can't be walked on, such as a sky dome, may extend beyond the tiles.
			const ground = listGround(positions, indices, plan.rcConfig.walkableSlopeAngle);
			if (ground.length === 0) {
				throw new Error("Nobody can stand on any of the static meshes.");
			}
			plan = navMeshGeneratorConfig.bounds ? plan : planWithin(withHeadroom(measure(positions, ground), plan.rcConfig));
			if (countTiles(plan) > maxTiles && hasMoreTiles(positions, ground, plan.grid, maxTiles)) {
				throw tooManyTiles();
			}
		}
		const lists = await getTilesTriangles(positions, indices, plan.grid, slices);
		await slices.yieldIfDue();
		const { tileCache, compressor } = createTileCache(plan, navMeshGeneratorConfig);
		const ends = [() => tileCache.destroy()];
		try {
			const navMesh = new NavMesh();
			ends.push(() => navMesh.destroy());
			initializeTiled(navMesh, plan);
			const run = { ...plan, context, vertices, triangles, compressor, markTileAreas };
			const layers = await addLayers(run, positions, indices, lists, tileCache, slices, onProgress);
			await buildTiles(plan, tileCache, navMesh, slices, layers);
			onProgress?.(1);
			return { navMesh, tileCache };
		} catch (error) {
			for (const end of ends) {
				end();
			}
			throw error;
		}
	} finally {
		for (const thing of owned) {
			thing.destroy();
		}
	}
}

const countTiles = ({ grid }: TileCachePlan) => grid.width * grid.height;

/** Includes the space for an agent on the highest ground, where ceilings are relevant. */
const withHeadroom = ([lowest, [x, y, z]]: Bounds, { walkableHeight, ch }: RawModule.rcConfig): Bounds => [
	lowest,
	[x, y + (walkableHeight + 1) * ch, z],
];

/** The bounds of all triangles, ignoring vertices without one. */
function measure(positions: ArrayLike<number>, indices: ArrayLike<number>): Bounds {
	let [minX, minY, minZ] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
	let [maxX, maxY, maxZ] = [Number.NEGATIVE_INFINITY, Number.NEGATIVE_INFINITY, Number.NEGATIVE_INFINITY];
	for (let i = 0; i < indices.length; i++) {
		const vertex = indices[i]! * 3;
		const x = positions[vertex]!;
		const y = positions[vertex + 1]!;
		const z = positions[vertex + 2]!;
		minX = Math.min(minX, x);
		minY = Math.min(minY, y);
		minZ = Math.min(minZ, z);
		maxX = Math.max(maxX, x);
		maxY = Math.max(maxY, y);
		maxZ = Math.max(maxZ, z);
	}
	return [
		[minX, minY, minZ],
		[maxX, maxY, maxZ],
	];
}

function createTileCache({ rcConfig, bounds, maxLayers, maxObstacles }: TileCachePlan, { tileCacheMeshProcess }: GeneratorConfiguration) {
	const { cs, ch, tileSize } = rcConfig;
	const cacheParameters = DetourTileCacheParams.create({
		orig: bounds[0],
		cs,
		ch,
		width: tileSize,
		height: tileSize,
		walkableHeight: rcConfig.walkableHeight * ch,
		walkableRadius: rcConfig.walkableRadius * cs,
		walkableClimb: rcConfig.walkableClimb * ch,
		maxSimplificationError: rcConfig.maxSimplificationError,
		maxTiles: maxLayers,
		maxObstacles,
	});
	const tileCache = new TileCache();
	const allocator = new Raw.RecastLinearAllocator(32_000);
	const compressor = new Raw.RecastFastLZCompressor();
	const process = tileCacheMeshProcess ?? createDefaultTileCacheMeshProcess();
	endTogether({ Raw }, tileCache, tileCacheMeshProcess ? [allocator, compressor] : [allocator, compressor, process.raw]);
	const isReady = tileCache.init(cacheParameters, allocator, compressor, process);
	Raw.destroy(cacheParameters.raw);
	if (!isReady) {
		tileCache.destroy();
		throw new Error("Failed to initialize tile cache");
	}
	return { tileCache, compressor };
}

function initializeTiled(navMesh: NavMesh, { bounds, grid, maxTiles, maxPolys }: TileCachePlan) {
	const meshParameters = NavMeshParams.create({
		orig: vec3.fromArray(bounds[0]),
		tileWidth: grid.tileWorldSize,
		tileHeight: grid.tileWorldSize,
		maxTiles,
		maxPolys,
	});
	const isTiled = navMesh.initTiled(meshParameters);
	Raw.destroy(meshParameters.raw);
	if (!isTiled) {
		throw new Error("Failed to initialize tiled navmesh");
	}
}

/** Recast can only store this many cells upwards, and clamps everything higher. */
const maxCellsUp = 8191;

/** The lowest height of a tile: a whole number of cells above the lowest point of the level. */
function findFloor({ bounds: [[, lowest]], rcConfig: { ch } }: TileCachePlan, positions: ArrayLike<number>, vertices: Int32Array): number {
	const floor = vertices.reduce((floor, vertex) => Math.min(floor, positions[vertex * 3 + 1]!), Number.POSITIVE_INFINITY);
	return lowest + Math.max(0, Math.floor((floor - lowest) / ch)) * ch;
}

/** Returns how many layers there are. */
async function addLayers(
	run: TileRun,
	positions: ArrayLike<number>,
	indices: ArrayLike<number>,
	{ offsets, triangles, maxTileTrianglesCount }: TilesTriangles,
	tileCache: TileCache,
	slices: Slices,
	onProgress: TileCacheGeneratorOptions["onProgress"],
): Promise<number> {
	const vertices = new Int32Array(maxTileTrianglesCount * 3);
	const total = Math.max(1, offsets.at(-1)!);
	const [lowest, highest] = run.bounds;
	const isHigh = highest[1] - lowest[1] > maxCellsUp * run.rcConfig.ch;
	let layers = 0;
	let refused = 0;
	for (let y = 0; y < run.grid.height; y++) {
		for (let x = 0; x < run.grid.width; x++) {
			const tile = x + y * run.grid.width;
			const [from, to] = [offsets[tile]!, offsets[tile + 1]!];
			if (from < to) {
				for (let i = from; i < to; i++) {
					for (let corner = 0; corner < 3; corner++) {
						vertices[(i - from) * 3 + corner] = indices[triangles[i]! * 3 + corner]!;
					}
				}
				const own = vertices.subarray(0, (to - from) * 3);
				run.triangles.copy(own);
				for (const layer of rasterizeTileLayers(run, x, y, isHigh ? findFloor(run, positions, own) : lowest[1])) {
					const { status } = tileCache.addTile(layer);
					// The tile cache owns the bytes now, so their wrapper must not free them.
					layer.raw.isView = !statusFailed(status);
					layer.destroy();
					refused += statusFailed(status) ? 1 : 0;
					layers++;
				}
				if (refused > 0) {
					throw tooManyTiles();
				}
			}
			await slices.yieldIfDue(() => onProgress?.(to / total));
		}
	}
	return layers;
}

async function buildTiles({ grid }: TileCachePlan, tileCache: TileCache, navMesh: NavMesh, slices: Slices, layers: number) {
	for (let y = 0; y < grid.height; y++) {
		for (let x = 0; x < grid.width; x++) {
			if (statusFailed(tileCache.buildNavMeshTilesAt(x, y, navMesh))) {
				throw layers > maxTiles ? tooManyTiles() : new Error(`Failed to build nav mesh tiles at ${x}, ${y}`);
			}
			await slices.yieldIfDue();
		}
	}
}
