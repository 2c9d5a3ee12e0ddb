import { type AbstractMesh, BoundingInfo, Matrix, type Node, Quaternion, Vector3 } from "korvale";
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

/**
 * How far a mesh is turned about the vertical, up to an eighth of a turn: the box around a fence that stands askew would close half a
 * yard. Parts of many models lie on their side, so any of their axes may be the one that is level.
 */
function findAngle(transform: Matrix): number {
	const axes = [Vector3.Right(), Vector3.Forward(), Vector3.Up()].map((axis) => Vector3.TransformDirection(axis, transform).normalize());
	const level = axes.reduce((best, axis) => (Math.abs(axis.y) < Math.abs(best.y) - 1e-3 ? axis : best));
	const angle = Math.atan2(-level.z, level.x);
	const askew = angle - Math.round(angle / (Math.PI / 2)) * (Math.PI / 2);
	return Math.abs(askew) < 1e-3 ? 0 : askew;
}

/** Where an obstacle stands and how large it is: in the world, or as seen from a node above it. */
export function measureObstacle(mesh: AbstractMesh, type: StoredObstacle["type"], from: Node | null = null): Partial<StoredObstacle> {
	const world = mesh.computeWorldMatrix(true);
	const transform = from ? world.multiply(from.computeWorldMatrix(true).inverse()) : world;
	const angle = type === "box" ? findAngle(transform) : 0;
	const turned = Matrix.Compose(Vector3.One(), Quaternion.FromEulerAngles(0, angle, 0), Vector3.Zero());
	const { minimum, maximum } = mesh.getBoundingInfo();
	const { extendSizeWorld: extent, centerWorld } = new BoundingInfo(minimum, maximum, transform.multiply(turned.inverse())).boundingBox;
	const position = Vector3.TransformPoint(centerWorld, turned).asArray(); // doors turn about their edge
	return type === "cylinder" ? { position, radius: extent.x, height: extent.y } : { position, extent: extent.asArray(), angle };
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
