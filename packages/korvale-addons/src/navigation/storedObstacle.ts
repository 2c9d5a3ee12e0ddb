import { type AbstractMesh, BoundingInfo, type Node } from "korvale";
import type { ObstacleShape } from "./obstacles.ts";

/** What the editor stores of an obstacle, in config.json of a ".navmesh" folder. */
export interface StoredObstacle {
	/** Of its mesh. */
	id: string;
	enabled: boolean;
	type: "box" | "cylinder";
	/** Of its middle. */
	position?: number[];
	extent?: number[];
	angle?: number;
	radius?: number;
	/** Half of it, as with `extent`. */
	height?: number;
}

/** Where an obstacle stands and how large it is: in the world, or as seen from a node above it. */
export function measureObstacle(mesh: AbstractMesh, type: StoredObstacle["type"], from: Node | null = null): Partial<StoredObstacle> {
	const world = mesh.computeWorldMatrix(true);
	const transform = from ? world.multiply(from.computeWorldMatrix(true).inverse()) : world;
	const { minimum, maximum } = mesh.getBoundingInfo();
	const { extendSizeWorld: extent, centerWorld } = new BoundingInfo(minimum, maximum, transform).boundingBox;
	const position = centerWorld.asArray(); // doors turn about their edge
	return type === "cylinder" ? { position, radius: extent.x, height: extent.y } : { position, extent: extent.asArray(), angle: 0 };
}

const toPoint3 = ([x = 0, y = 0, z = 0]: number[] = []) => ({ x, y, z });

/** Null if no transform was stored for the obstacle yet. */
export function toObstacleShape({ type, position, extent, angle = 0, radius, height }: StoredObstacle): ObstacleShape | null {
	if (!position) {
		return null;
	}
	if (type === "cylinder") {
		const { x, y, z } = toPoint3(position);
		return radius && height ? { type, position: { x, y: y - height, z }, radius, height: 2 * height } : null;
	}
	return type === "box" && extent ? { type, position: toPoint3(position), extent: toPoint3(extent), angle } : null;
}
