import { Matrix } from "../../maths/matrix.ts";
import { Quaternion } from "../../maths/quaternion.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { AbstractMesh } from "../../meshes/index.ts";
import type { Node } from "../../scene/index.ts";
import type { TransformNode } from "../../scene/transformNode.ts";
import { PhysicsShapeType } from "../physicsKinds.ts";

/** A box relative to a body: its centre, and half its size on each axis. */
export interface BodyExtent {
	center: Vector3;
	half: Vector3;
}

/** How much rounder another axis of a cylinder must be than its usual one: what is as long as wide stays upright. */
const clearlyRounder = 1.25;
const lying = [new Quaternion(0, 0, Math.SQRT1_2, Math.SQRT1_2), new Quaternion(Math.SQRT1_2, 0, 0, Math.SQRT1_2)] as const;

/**
 * Capsules and cylinders lie along an axis of their mesh, so that wheels roll and logs aren't balls: half its length, its radius, and
 * the rotation from upright. Figures stand upright, whatever their arms do, and so does what has no geometry.
 */
export function layLengthwise(type: PhysicsShapeType, node: TransformNode, { x, y, z }: Vector3) {
	const along = (half: number, a: number, b: number, rotation: Quaternion) => ({
		half,
		radius: Math.max(a, b),
		roundness: Math.min(a, b) / Math.max(a, b),
		rotation,
	});
	const upright = along(y, x, z, Quaternion.Identity());
	const hasAxis = type === PhysicsShapeType.CAPSULE || type === PhysicsShapeType.CYLINDER;
	if (!hasAxis || !isMesh(node) || !node.geometry || node.skeleton) {
		return upright;
	}
	const isBetter = (one: typeof upright, other: typeof upright) =>
		type === PhysicsShapeType.CAPSULE ? one.half > other.half : one.roundness > other.roundness * clearlyRounder;
	return [along(x, y, z, lying[0]), along(z, x, y, lying[1])].reduce((best, next) => (isBetter(next, best) ? next : best), upright);
}

const isMesh = (node: Node): node is AbstractMesh => "geometry" in node;

/**
 * Converts from a node's own space to that of its body, which rotates with the node but isn't scaled. So this includes scaling
 * and skew.
 */
export function getShapeFrame(world: Matrix, rotation: Quaternion): Matrix {
	return world.clone().setTranslation(Vector3.Zero()).multiply(Matrix.FromQuaternion(rotation).inverse());
}

/** The size of a node's geometry relative to its body. For nodes without geometry, that of everything below them. */
export function measureNode(node: TransformNode, frame: Matrix): BodyExtent {
	const extent = isMesh(node) ? node.geometry?.extent : null;
	const [low, high] = extent ? [Vector3.FromArray(extent), Vector3.FromArray(extent, 3)] : measureMeshesBelow(node);
	const middle = Vector3.Lerp(low, high, 0.5);
	const reach = high.subtract(low).scale(0.5);
	return {
		center: Vector3.TransformDirection(middle, frame),
		half: new Vector3(
			Vector3.TransformDirection(new Vector3(reach.x, 0, 0), frame).length(),
			Vector3.TransformDirection(new Vector3(0, reach.y, 0), frame).length(),
			Vector3.TransformDirection(new Vector3(0, 0, reach.z), frame).length(),
		),
	};
}

function measureMeshesBelow(node: TransformNode): [low: Vector3, high: Vector3] {
	const toNode = node.getWorldMatrix().inverse();
	const corners = node
		.getDescendants()
		.filter(isMesh)
		.filter((mesh) => mesh.geometry)
		.flatMap((mesh) => mesh.getBoundingInfo().boundingBox.vectorsWorld)
		.map((corner) => Vector3.TransformPoint(corner, toNode));
	const first = corners[0] ?? Vector3.Zero();
	return [corners.reduce(Vector3.Minimize, first), corners.reduce(Vector3.Maximize, first)];
}
