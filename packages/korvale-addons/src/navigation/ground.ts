import type { DetourMeshTile, NavMesh } from "@recast-navigation/core";
import type { ObstacleShape } from "./obstacles.ts";

interface Box {
	lowest: [x: number, y: number, z: number];
	highest: [x: number, y: number, z: number];
}

/** One above the other. Recast doesn't look at more when an obstacle comes. */
const maxLayers = 32;

function measureShape(shape: ObstacleShape): Box {
	const { x, y, z } = shape.position;
	if (shape.type === "cylinder") {
		const { radius, height } = shape;
		return { lowest: [x - radius, y, z - radius], highest: [x + radius, y + height, z + radius] };
	}
	const { extent, angle } = shape;
	const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))];
	const [width, depth] = [cos * extent.x + sin * extent.z, sin * extent.x + cos * extent.z];
	return { lowest: [x - width, y - extent.y, z - depth], highest: [x + width, y + extent.y, z + depth] };
}

function measureTile(tile: DetourMeshTile): Box {
	const header = tile.header()!; // Recast finds no other tiles
	// Vertices lie on the edges of what is walkable: a hill or a hollow between them has none.
	const box: Box = {
		lowest: [Number.POSITIVE_INFINITY, header.bmin(1), Number.POSITIVE_INFINITY],
		highest: [Number.NEGATIVE_INFINITY, header.bmax(1), Number.NEGATIVE_INFINITY],
	};
	for (let vertex = 0; vertex < header.vertCount(); vertex++) {
		for (const axis of [0, 2] as const) {
			const value = tile.verts(vertex * 3 + axis);
			box.lowest[axis] = Math.min(box.lowest[axis], value);
			box.highest[axis] = Math.max(box.highest[axis], value);
		}
	}
	return box;
}

const doMeet = (a: Box, b: Box) => a.lowest.every((value, axis) => value <= b.highest[axis]! && b.lowest[axis]! <= a.highest[axis]!);

/** Where one could walk before there were obstacles, tile by tile. */
export class Ground {
	/** Read when an obstacle first comes near: later ones find holes there. */
	private readonly tiles = new Map<string, readonly Box[]>();

	constructor(private readonly navMesh: NavMesh) {}

	isReachedBy(shape: ObstacleShape): boolean {
		const box = measureShape(shape);
		const [fromX, fromY] = this.findColumn(box.lowest);
		const [toX, toY] = this.findColumn(box.highest);
		let isReached = false;
		for (let x = fromX; x <= toX; x++) {
			for (let y = fromY; y <= toY; y++) {
				// All of them are read, whatever the first says.
				isReached = this.getTiles(x, y).some((tile) => doMeet(tile, box)) || isReached;
			}
		}
		return isReached;
	}

	private findColumn([x, y, z]: Box["lowest"]): [x: number, y: number] {
		// Recast answers the next question in the same object.
		const column = this.navMesh.calcTileLoc({ x, y, z });
		return [column.tileX(), column.tileY()];
	}

	private getTiles(x: number, y: number): readonly Box[] {
		const key = `${x} ${y}`;
		const known = this.tiles.get(key);
		if (known) {
			return known;
		}
		const tiles: Box[] = [];
		for (let layer = 0; layer < maxLayers; layer++) {
			const tile = this.navMesh.getTileAt(x, y, layer);
			if (tile) {
				tiles.push(measureTile(tile));
			}
		}
		this.tiles.set(key, tiles);
		return tiles;
	}
}
