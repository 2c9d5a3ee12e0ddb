import { Matrix } from "../../maths/matrix.ts";
import type { Quaternion } from "../../maths/quaternion.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { AbstractMesh } from "../../meshes/index.ts";
import type { Node } from "../../scene/index.ts";
import type { TransformNode } from "../../scene/transformNode.ts";

/** A box relative to a body: its centre, and half its size on each axis. */
export interface BodyExtent {
	center: Vector3;
	half: Vector3;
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
