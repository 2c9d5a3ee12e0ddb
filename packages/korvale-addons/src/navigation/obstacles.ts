import type { NavMesh, Obstacle, TileCache } from "@recast-navigation/core";
import { Ground } from "./ground.ts";
import type { NavigationSizes } from "./parameters.ts";
import { bringUpToDate } from "./updates.ts";

interface Point3 {
	x: number;
	y: number;
	z: number;
}

export interface BoxShape {
	type: "box";
	position: Point3;
	/** Half of its width, height and depth. */
	extent: Point3;
	/** About the vertical axis, in radians. */
	angle: number;
}

export interface CylinderShape {
	type: "cylinder";
	/** The middle of its foot. */
	position: Point3;
	radius: number;
	height: number;
}

export type ObstacleShape = BoxShape | CylinderShape;

/** In how many strips a cylinder is cut that is too large to go in as one. */
const strips = 8;

/**
 * Agents keep as far from an obstacle as from a wall, and pass below it only where there is headroom: Recast takes an agent's
 * centre for all of it.
 */
function widen(shape: ObstacleShape, { agentRadius, agentHeight }: NavigationSizes): ObstacleShape {
	const { x, y, z } = shape.position;
	if (shape.type === "cylinder") {
		const position = { x, y: y - agentHeight, z };
		return { ...shape, position, radius: shape.radius + agentRadius, height: shape.height + agentHeight };
	}
	const { extent } = shape;
	return {
		...shape,
		position: { x, y: y - agentHeight / 2, z },
		extent: { x: extent.x + agentRadius, y: extent.y + agentHeight / 2, z: extent.z + agentRadius },
	};
}

/**
 * Recast carves one obstacle into 8 tiles at most, and leaves the others as they are: paths would run through a long wall.
 * So large ones go in as several, each of which reaches into 4 tiles at most.
 */
function cut(shape: ObstacleShape, tileLength: number): ObstacleShape[] {
	if (shape.type === "cylinder") {
		return 2 * shape.radius <= tileLength ? [shape] : cutCylinder(shape).flatMap((box) => cut(box, tileLength));
	}
	// It looks for the tiles of a box as if that could be rotated in any way.
	const maxLength = tileLength * Math.SQRT1_2;
	const { position, extent, angle } = shape;
	const columns = Math.max(1, Math.ceil((2 * extent.x) / maxLength));
	const rows = Math.max(1, Math.ceil((2 * extent.z) / maxLength));
	const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
	const piece = { x: extent.x / columns, y: extent.y, z: extent.z / rows };
	return Array.from({ length: columns * rows }, (_, index) => {
		const x = -extent.x + piece.x * (2 * (index % columns) + 1);
		const z = -extent.z + piece.z * (2 * Math.floor(index / columns) + 1);
		const center = { x: position.x + cos * x + sin * z, y: position.y, z: position.z - sin * x + cos * z };
		return { type: "box", position: center, extent: piece, angle };
	});
}

/** Strips across it, each as deep as the cylinder is at its widest there. */
function cutCylinder({ position, radius, height }: CylinderShape): BoxShape[] {
	const half = radius / strips;
	return Array.from({ length: strips }, (_, index) => {
		const x = -radius + half * (2 * index + 1);
		const innermost = Math.max(0, Math.abs(x) - half);
		return {
			type: "box",
			position: { x: position.x + x, y: position.y + height / 2, z: position.z },
			extent: { x: half, y: height / 2, z: Math.sqrt(radius * radius - innermost * innermost) },
			angle: 0,
		};
	});
}

const toParts = (shape: ObstacleShape, sizes: NavigationSizes) => cut(widen(shape, sizes), sizes.tileLength);

/** How many of a navigation mesh's obstacle slots these need. */
export const countObstacleSlots = (shapes: readonly ObstacleShape[], sizes: NavigationSizes): number =>
	shapes.reduce((sum, shape) => sum + toParts(shape, sizes).length, 0);

/** An obstacle that can be removed again. */
export interface NavigationObstacle {
	readonly shape: ObstacleShape;
	readonly parts: readonly Obstacle[];
}

/** The obstacles of one tile cache. */
export class Obstacles {
	/** Obstacles that have come or gone since the last update. */
	private waiting = 0;
	private readonly ground: Ground;

	constructor(
		private readonly tileCache: TileCache,
		private readonly navMesh: NavMesh,
		private readonly sizes: NavigationSizes,
	) {
		this.ground = new Ground(navMesh);
	}

	/** Null when there is no slot left for it. */
	add(shape: ObstacleShape): NavigationObstacle | null {
		const parts: Obstacle[] = [];
		// Recast frees the slot of a part when a tile is built anew without it. One that touches none would keep it for good.
		for (const part of toParts(shape, this.sizes).filter((part) => this.ground.isReachedBy(part))) {
			const added = this.addPart(part);
			if (!added) {
				this.removeParts(parts);
				return null;
			}
			parts.push(added);
		}
		return { shape, parts };
	}

	remove(obstacle: NavigationObstacle): void {
		this.removeParts(obstacle.parts);
	}

	update(): void {
		this.waiting = 0;
		bringUpToDate(this.tileCache, this.navMesh);
	}

	/** Recast notes 64 touched tiles between two updates, and forgets what is beyond. */
	private count() {
		if (++this.waiting === 16) {
			this.update();
		}
	}

	private addPart(shape: ObstacleShape): Obstacle | undefined {
		const { tileCache } = this;
		const { position } = shape;
		const { obstacle } =
			shape.type === "box"
				? tileCache.addBoxObstacle(position, shape.extent, shape.angle)
				: tileCache.addCylinderObstacle(position, shape.radius, shape.height);
		this.count();
		return obstacle;
	}

	private removeParts(parts: readonly Obstacle[]): void {
		for (const part of parts) {
			this.tileCache.removeObstacle(part);
			this.count();
		}
	}
}
