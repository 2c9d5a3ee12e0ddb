/*
 * Turns static meshes into a navigation mesh, by the plain generator when no obstacles are wanted
 * and through a tile cache otherwise. When isolated areas are to go, the level is built once, its
 * walkable areas are compared, and the unwanted polygons become volumes that a second build blanks
 * out tile by tile. The first result is destroyed before the second build begins, so the caller
 * owns just the one that is returned. Agents beyond the cell limits, a level without ground and a
 * reference position without an area nearby end in an error.
 */
import { FloatArray, markConvexPolyArea, type NavMesh, NavMeshQuery, Recast } from "@recast-navigation/core";
import { tileCacheGeneratorConfigDefaults } from "@recast-navigation/generators";
import type { AbstractMesh } from "korvale";
import {
	createNavMeshQuery,
	generatePlainNavMesh,
	getWorldTriangles,
	type MeshInWorld,
	type NavigationLibrary,
	type NavigationMesh,
	type NavigationParameters,
	toTileCacheConfiguration,
} from "korvale-addons";
import { wait } from "../../../../tools/tools.ts";
import { generateTileCache, type TileCacheResult } from "./generate-tile-cache.ts";
import { expandPolygon, type WalkablePolygon } from "./polygon.ts";
import type { MarkTileAreas } from "./rasterize-tile.ts";
import { getWalkableAreas, type WalkableArea } from "./walkable-areas.ts";

/** Removes areas that can't be reached: the roof of a car, the top of a table, a closed corner. */
export interface IsolatedAreasRemovalOptions {
	/** Areas of at least this size are kept, too. Without it, only the largest one stays. */
	minimumArea?: number;
	/** When set, only the area at this position stays. */
	referencePosition: { x: number; y: number; z: number } | null;
}

export interface GenerationProgress {
	label: string;
	/** From 0 to 1. */
	progress: number;
}

/** Reference nodes may be above the ground or inside it. In centimetres, since agents can be that small. */
const minSearchedHeight = 100;

/** Recast stores these cells in a byte: taller agents would find no path, and wider ones would walk through walls. */
const limits = [
	{ name: "walkableHeight", label: "Walkable Height", cells: "Cell Height", max: 255 },
	{ name: "walkableRadius", label: "Walkable Radius", cells: "Cell Size", max: 127 },
] as const;

/**
 * Fractions are dropped before the comparison: a radius of 127.9 counts as 127 and passes, while
 * 128 is refused. A missing value counts as 0.
 */
function refuseGiants(parameters: NavigationParameters): void {
	for (const { name, label, cells, max } of limits) {
		const count = Math.floor(parameters[name] ?? 0);
		if (count > max) {
			throw new Error(`"${label}" is ${count} cells, and there is room for ${max}. With a larger "${cells}" it takes fewer.`);
		}
	}
}

/**
 * Slots of the mesh may be empty and have no header, so each one is asked, and a single polygon is
 * enough.
 */
function hasGround(navMesh: NavMesh): boolean {
	for (let index = 0; index < navMesh.getMaxTiles(); index++) {
		if (navMesh.getTile(index).header()?.polyCount()) {
			return true;
		}
	}
	return false;
}

/** Replaces the generation of the navigation plug-in. */
export async function generateNavMesh(
	library: NavigationLibrary,
	meshes: readonly (AbstractMesh | MeshInWorld)[],
	parameters: NavigationParameters,
	options: IsolatedAreasRemovalOptions | null,
	onProgress?: (progress: GenerationProgress) => void,
): Promise<NavigationMesh> {
	refuseGiants(parameters);
	// A missing `maxObstacles` counts as 0. This path uses neither the options nor the progress
	// callback.
	if (meshes.length === 0 || !((parameters.maxObstacles ?? 0) > 0)) {
		return generatePlainNavMesh(library, meshes, parameters);
	}
	const { positions, indices } = getWorldTriangles(meshes, parameters);
	await wait(0); // the main thread may have been blocked for long already
	const configuration = toTileCacheConfiguration(parameters);
	// Both passes share triangles and configuration, and the progress starts again from 0 with the
	// second label.
	const generate = (label: string, markTileAreas?: MarkTileAreas) =>
		generateTileCache(positions, indices, configuration, {
			markTileAreas,
			onProgress: (progress) => onProgress?.({ label, progress }),
		});

	const first = withQuery(await generate("Generating"));
	if (!hasGround(first.navMesh)) {
		end(first);
		throw new Error(
			'Nothing is left to walk on. The static meshes are steeper than "Walkable Slope Angle", or too narrow for "Walkable Radius" and "Walkable Height".',
		);
	}
	if (!options) {
		return first;
	}
	// `walkableHeight` counts cells, so 180 of them with a `ch` of 1 make an agent 180 high.
	const { cs, ch, walkableHeight } = { ...tileCacheGeneratorConfigDefaults, ...configuration };
	const agentHeight = walkableHeight * ch;
	const areas = getWalkableAreas(first.navMesh);
	const kept = getKeptAreas(first, areas, options, agentHeight);
	const removed = areas
		.filter((area) => !kept.includes(area))
		.flatMap(({ polygons }) => polygons)
		.filter(({ isOffMeshConnection }) => !isOffMeshConnection);
	if (removed.length === 0) {
		return first;
	}
	// `removed` and `kept` are still read below, so the areas must hold data that outlives this
	// mesh.
	end(first);
	if (kept.length === 0) {
		throw new Error("No walkable area found around the reference node of the isolated areas.");
	}
	// With a `cs` of 10 and an agent 180 high, each outline grows by 15, and its volume reaches 90
	// up and down.
	const volumes = removed.map((polygon) => new RemovalVolume(polygon, 1.5 * cs, agentHeight / 2));
	try {
		return withQuery(await generate("Removing isolated areas", toMarker(volumes)));
	} finally {
		// The vertices are in WebAssembly memory, which no garbage collector frees. The build has
		// read them by now, or has failed.
		for (const volume of volumes) {
			volume.vertices.destroy();
		}
	}
}

const withQuery = (result: TileCacheResult) => ({ ...result, navMeshQuery: createNavMeshQuery({ NavMeshQuery }, result.navMesh) });

/**
 * The query works on the mesh, so it goes first and the mesh last.
 */
function end({ navMeshQuery, tileCache, navMesh }: ReturnType<typeof withQuery>): void {
	navMeshQuery.destroy();
	tileCache.destroy();
	navMesh.destroy();
}

function getKeptAreas(
	{ navMeshQuery }: ReturnType<typeof withQuery>,
	areas: WalkableArea[],
	{ minimumArea = Number.POSITIVE_INFINITY, referencePosition }: IsolatedAreasRemovalOptions,
	agentHeight: number,
): WalkableArea[] {
	if (!referencePosition) {
		// Relies on `getWalkableAreas` listing the largest area first. The default minimum is
		// infinite, which no other area reaches.
		return areas.filter(({ surface }, index) => index === 0 || surface >= minimumArea);
	}
	const halfExtents = { x: agentHeight, y: Math.max(agentHeight, minSearchedHeight), z: agentHeight };
	const { success, nearestRef } = navMeshQuery.findNearestPoly(referencePosition, { halfExtents });
	// `>>> 0` makes the reference unsigned, as it may arrive negative when its top bit is set. The
	// result is empty when no polygon is in reach.
	return success ? areas.filter(({ refs }) => refs.has(nearestRef >>> 0)) : [];
}

/** A removed polygon with the space above and below it. */
class RemovalVolume {
	readonly vertices = new FloatArray();
	readonly verticesCount: number;
	readonly minimumHeight: number;
	readonly maximumHeight: number;
	readonly minimumX: number;
	readonly maximumX: number;
	readonly minimumZ: number;
	readonly maximumZ: number;

	constructor(polygon: WalkablePolygon, margin: number, headroom: number) {
		const outline = expandPolygon(polygon, margin);
		this.vertices.copy(outline.flat());
		// Counted after the expansion, which can add corners: a wedge with three may get five.
		this.verticesCount = outline.length;
		const heights = polygon.vertices.map(([, y]) => y);
		this.minimumHeight = Math.min(...heights) - headroom;
		this.maximumHeight = Math.max(...heights) + headroom;
		const [xs, zs] = [outline.map(([x]) => x), outline.map(([, , z]) => z)];
		this.minimumX = Math.min(...xs);
		this.maximumX = Math.max(...xs);
		this.minimumZ = Math.min(...zs);
		this.maximumZ = Math.max(...zs);
	}
}

const toMarker =
	(volumes: readonly RemovalVolume[]): MarkTileAreas =>
	(context, heightfield, lower, upper) => {
		for (const volume of volumes) {
			const isOutside =
				volume.maximumX < lower[0] || volume.minimumX > upper[0] || volume.maximumZ < lower[2] || volume.minimumZ > upper[2];
			if (!isOutside) {
				const { vertices, verticesCount, minimumHeight, maximumHeight } = volume;
				markConvexPolyArea(context, vertices, verticesCount, minimumHeight, maximumHeight, Recast.RC_NULL_AREA, heightfield);
			}
		}
	};
