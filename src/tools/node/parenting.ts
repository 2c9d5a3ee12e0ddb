import { type Node, type Quaternion, type Scene, type TransformNode, Vector3 } from "korvale";
import { isAbstractMesh, isAnyTransformNode, isDirectionalLight, isPointLight, isSpotLight } from "../guards/nodes.ts";
import { isScene } from "../guards/scene.ts";

/** The parent of a node, and its transform relative to that. Members that its kind doesn't have are missing here, too. */
export interface NodeParentingConfiguration {
	parent: Node | null;
	position?: Vector3;
	rotation?: Vector3;
	scaling?: Vector3;
	rotationQuaternion?: Quaternion;
}

const members = ["position", "rotation", "scaling", "rotationQuaternion"] as const;

/** Kinds of nodes differ in which of these they have. */
type Placed = Partial<Pick<TransformNode, (typeof members)[number]>>;

export function getNodeParentingConfiguration(node: Node): NodeParentingConfiguration {
	const placed = node as Placed;
	const copies = members.flatMap((member) => (placed[member] ? [[member, placed[member].clone()]] : []));
	return { parent: node.parent, ...Object.fromEntries(copies) };
}

export function applyNodeParentingConfiguration(node: Node, configuration: NodeParentingConfiguration): void {
	node.parent = configuration.parent;
	const placed = node as Placed;
	for (const member of members) {
		const stored = configuration[member];
		if (stored) {
			// Both sides hold the same kind of value under one name.
			(placed[member] as Vector3 | undefined)?.copyFrom(stored as Vector3);
		}
	}
}

/**
 * Changes the parent of a node and keeps its world transform. Lights have no matrix of their own, so `temporaryNode` computes it
 * for them.
 */
export function applyTransformNodeParentingConfiguration(node: Node, newParent: Node | Scene | null, temporaryNode: TransformNode): void {
	const parent = newParent === null || isScene(newParent) ? null : newParent;
	if (isAbstractMesh(node) || isAnyTransformNode(node)) {
		node.setParent(parent);
		return;
	}
	if (!isPointLight(node) && !isDirectionalLight(node) && !isSpotLight(node)) {
		node.parent = parent;
		return;
	}
	temporaryNode.parent = node.parent;
	temporaryNode.position = node.position.clone();
	temporaryNode.rotation = Vector3.Zero();
	temporaryNode.scaling = Vector3.One();
	temporaryNode.rotationQuaternion = null;

	temporaryNode.setParent(parent);
	node.parent = parent;
	temporaryNode.parent = null;
	node.position.copyFrom(temporaryNode.position);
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
