import { type Node, type Quaternion, type TransformNode, type Vector3, writeRotation } from "korvale";
import { isArcRotateCamera } from "../guards/nodes.ts";

/** The parent of a node, and its transform relative to that. Members that its kind doesn't have are missing here, too. */
export interface NodeParentingConfiguration {
	parent: Node | null;
	position?: Vector3;
	rotation?: Vector3;
	scaling?: Vector3;
	rotationQuaternion?: Quaternion;
	/** Of a light. */
	direction?: Vector3;
	/** Of an orbiting camera. */
	target?: Vector3;
}

const members = ["position", "rotation", "scaling", "rotationQuaternion", "direction"] as const;

/** Kinds of nodes differ in which of these they have. */
type Placed = Partial<Pick<TransformNode, "position" | "rotation" | "scaling" | "rotationQuaternion"> & { direction: Vector3 }>;

export function getNodeParentingConfiguration(node: Node): NodeParentingConfiguration {
	const target = isArcRotateCamera(node) && node.target.clone();
	const placed = node as Placed;
	const copies = members.flatMap((member) => (placed[member] ? [[member, placed[member].clone()]] : []));
	return { parent: node.parent, ...Object.fromEntries(copies), ...(target && { target }) };
}

export function applyNodeParentingConfiguration(node: Node, configuration: NodeParentingConfiguration): void {
	const { parent, position, target, rotation, rotationQuaternion = rotation } = configuration;
	node.parent = parent;
	const placed = node as Placed;
	for (const member of ["position", "scaling", "direction"] as const) {
		const stored = configuration[member];
		if (stored) {
			placed[member]?.copyFrom(stored);
		}
	}
	if (rotationQuaternion && placed.rotation) {
		writeRotation(placed as TransformNode, rotationQuaternion);
	}
	if (isArcRotateCamera(node) && position && target) {
		node.setTarget(target);
		node.setPosition(position);
	}
}

/** Children of a static group never move in the game. */
export function isNodeFromStaticGroup(node: Node): boolean {
	for (let current: Node | null = node; current; current = current.parent) {
		if (current.metadata?.isStaticGroup) {
			return true;
		}
	}
	return false;
}
