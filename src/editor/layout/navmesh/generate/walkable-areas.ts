/*
 * Groups the polygons of a navigation mesh into areas connected by links and sorts these by
 * surface. readPolygons first copies the polygons of all tiles into plain objects, keyed by their
 * reference, so that getWalkableAreas can follow the links from one to the next without going back
 * to the library.
 */
import { Detour, type DetourMeshTile, type DetourPoly, type NavMesh } from "@recast-navigation/core";
import { getSignedPolygonArea, type Point, type WalkablePolygon } from "./polygon.ts";

/** A group of connected polygons. */
export interface WalkableArea {
	surface: number;
	refs: Set<number>;
	polygons: WalkablePolygon[];
}

const offMeshConnection = 1;

function readPolygon(tile: DetourMeshTile, polygon: DetourPoly): WalkablePolygon {
	const corners = Array.from({ length: polygon.vertCount() }, (_, index) => index);
	const vertices = corners.map((corner): Point => {
		// The tile keeps three coordinates per vertex in one flat array: vertex 5 begins at index
		// 15.
		const first = polygon.verts(corner) * 3;
		return [tile.verts(first), tile.verts(first + 1), tile.verts(first + 2)];
	});
	const links: number[] = [];
	for (let index = polygon.firstLink(); index !== Detour.DT_NULL_LINK; ) {
		const link = tile.links(index);
		// Made unsigned like the keys in readPolygons, or a reference with its highest bit set
		// could be negative and match none.
		links.push(link.ref() >>> 0);
		index = link.next();
	}
	return {
		links,
		vertices,
		tileBorderEdges: corners.map((corner) => (polygon.neis(corner) & Detour.DT_EXT_LINK) !== 0),
		surface: Math.abs(getSignedPolygonArea(vertices)),
		isOffMeshConnection: polygon.getType() === offMeshConnection,
	};
}

function readPolygons(navMesh: NavMesh): Map<number, WalkablePolygon> {
	const polygons = new Map<number, WalkablePolygon>();
	for (let index = 0; index < navMesh.getMaxTiles(); index++) {
		const tile = navMesh.getTile(index);
		// A tile without a header counts as empty.
		const count = tile.header()?.polyCount() ?? 0;
		const base = count > 0 ? navMesh.getPolyRefBase(tile) : 0;
		for (let i = 0; i < count; i++) {
			polygons.set((base | i) >>> 0, readPolygon(tile, tile.polys(i)));
		}
	}
	return polygons;
}

/** The largest first. */
export function getWalkableAreas(navMesh: NavMesh): WalkableArea[] {
	const polygons = readPolygons(navMesh);
	const visited = new Set<number>();
	const areas: WalkableArea[] = [];
	for (const first of polygons.keys()) {
		if (visited.has(first)) {
			continue;
		}
		const area: WalkableArea = { surface: 0, refs: new Set(), polygons: [] };
		const waiting = [first];
		// Marked when it is queued, not when it is taken, so that a polygon with several linked
		// neighbours is counted once.
		visited.add(first);
		for (let ref = waiting.pop(); ref !== undefined; ref = waiting.pop()) {
			const polygon = polygons.get(ref)!;
			area.refs.add(ref);
			area.surface += polygon.surface;
			area.polygons.push(polygon);
			for (const link of polygon.links) {
				if (polygons.has(link) && !visited.has(link)) {
					visited.add(link);
					waiting.push(link);
				}
			}
		}
		areas.push(area);
	}
	return areas.sort((a, b) => b.surface - a.surface);
}
