import { Matrix, type Node, Quaternion, Vector3, writeRotation } from "korvale";
import { toast } from "../../ui/toaster.tsx";
import { isAbstractMesh, isAnyTransformNode, isArcRotateCamera, isNode } from "../guards/nodes.ts";
import { findShownNode, getSiblings } from "../scene/contents.ts";

// Undo steps write transforms relative to the parent that a node had at that time. Agents can change the parent without an undo
// step, so the present one may differ.

/** The properties that are relative to the parent. */
const placed = /^(position|rotation|rotationQuaternion|scaling|direction|target)(\.|$)/;
const placedInOrbit = /^(alpha|beta|radius)$/;

type Write = () => void;

/**
 * Prepares later writes of a property, whatever the object's parent is by then. Some fields edit an object that represents a
 * node; its `node` is used then.
 */
export function inParentSpace(object: object, property: string): (write: Write) => void {
	const node = isNode(object) ? object : (object as { node?: unknown }).node;
	if (!isNode(node) || !(placed.test(property) || (isArcRotateCamera(node) && placedInOrbit.test(property)))) {
		return (write) => write();
	}
	const { parent } = node;
	return (write) => writeInSpaceOf(parent, node, write);
}

/** When a model or link is read again, its new objects have the same ids. Null if there is none. */
export const findSuccessor = (node: Node | null): Node | null =>
	node?.isDisposed() ? findShownNode(node.getScene(), "id", node.id) : node;

/**
 * Writes values that are relative to `parent`. The node then has the same world transform as if that were its parent, and keeps
 * the present one.
 */
export function writeInSpaceOf(parent: Node | null, node: Node, write: Write): void {
	const oldParent = findSuccessor(parent);
	const present = node.parent;
	if (parent && (!oldParent || oldParent.isDescendantOf(node))) {
		const fate = oldParent ? "hangs under it now" : "is gone";
		toast.info(`"${node.name}" stays where it is: "${parent.name}", below which it was moved then, ${fate}.`);
	} else if (present === oldParent) {
		write();
	} else {
		const index = getSiblings(node).indexOf(node);
		carry(node, oldParent);
		try {
			write();
		} finally {
			carry(node, present);
			const siblings = getSiblings(node);
			siblings.splice(index, 0, ...siblings.splice(siblings.indexOf(node), 1));
		}
	}
}

/** A place in the world. Cameras have a target. */
interface Pose {
	position?: Vector3;
	rotation?: Vector3;
	target?: Vector3;
}

/** The values with which a node has this place in the world, whatever its parent is. The target is the last one to be written. */
export function placeInWorld(node: Node, { position, rotation, target }: Pose): Pose {
	const matrix = worldOf(node.parent).inverse();
	// Only orbiting cameras have their target in the space of the parent.
	const aim = target && isArcRotateCamera(node) ? Vector3.TransformPoint(target, matrix) : target;
	return {
		...(position && { position: Vector3.TransformPoint(position, matrix) }),
		...(rotation && { rotation: node.parent ? turn(rotation.toQuaternion(), matrix).toEulerAngles() : rotation }),
		...(aim && { target: aim }),
	};
}

/** Kinds of nodes differ in which of these they have. */
type Placed = Partial<Record<"position" | "rotation" | "scaling" | "direction", Vector3>> & { rotationQuaternion?: Quaternion | null };

const members = ["position", "rotation", "scaling", "direction", "rotationQuaternion"] as const;

/** Why a node looks different although it has kept its place. */
export const whyDistorted = "Parents that are scaled unevenly distort what is turned below them.";

/**
 * Hangs a node under another parent and keeps its world transform. Returns whether it has another form now: no scaling can make up for a
 * parent that is scaled unevenly.
 */
export function carry(node: Node, parent: Node | null): boolean {
	if (isArcRotateCamera(node)) {
		node.getWorldMatrix(); // its position is only computed from its angles on demand
		const matrix = changeParent(node, parent);
		const position = Vector3.TransformPoint(node.position, matrix);
		node.setTarget(Vector3.TransformPoint(node.target, matrix));
		node.setPosition(position);
		return false;
	}
	const values = node as Placed;
	for (const member of members) {
		// An undo step may have set its own vector, and will write it again later.
		if (values[member]) {
			values[member] = values[member].clone() as Vector3 & Quaternion;
		}
	}
	if (isAbstractMesh(node) || isAnyTransformNode(node)) {
		const before = node.computeWorldMatrix(true).clone();
		node.setParent(parent);
		return !before.equalsWithEpsilon(node.computeWorldMatrix(true), getWorldScale(node) / 1000);
	}
	const matrix = changeParent(node, parent);
	const { position, direction, rotation, rotationQuaternion } = values;
	if (position) {
		Vector3.TransformPoint(position, matrix, position);
	}
	if (direction) {
		const length = direction.length();
		Vector3.TransformDirection(direction, matrix, direction).normalize().scaleInPlace(length);
	}
	if (rotation) {
		writeRotation({ rotation, rotationQuaternion }, turn(rotationQuaternion ?? rotation.toQuaternion(), matrix));
	}
	return false;
}

/** Into the space to which the matrix leads. What it has ahead stays there, also where that space is mirrored. */
function turn(rotation: Quaternion, matrix: Matrix): Quaternion {
	const turned = Matrix.Compose(Vector3.One(), rotation, Vector3.Zero()).multiply(matrix);
	const [ahead, up] = [Vector3.Forward(), Vector3.Up()].map((axis) => Vector3.TransformDirection(axis, turned)) as [Vector3, Vector3];
	return Quaternion.FromRotationMatrix(Matrix.LookAt(Vector3.Zero(), ahead, up).inverse());
}

const worldOf = (node: Node | null): Matrix => node?.getWorldMatrix() ?? new Matrix();

/** How large a unit of a node's space is in the world: 100 below an imported model, which counts metres. Never 0. */
export function getWorldScale(node: Node | null): number {
	const scale = worldOf(node).meanScale() || 1;
	return Number(scale.toPrecision(9)); // rotations leave traces in the last digits, which would come into files
}

/** For new nodes that were just given a parent: their size and offset in the world are as they would be without it. */
export function keepSize(node: Node): void {
	const { position, scaling } = node as Placed;
	for (const size of [position, scaling]) {
		size?.scaleInPlace(1 / getWorldScale(node.parent));
	}
}

/** From the space of the previous parent into that of the new one. */
function changeParent(node: Node, parent: Node | null): Matrix {
	const matrix = worldOf(node.parent).multiply(worldOf(parent).inverse());
	node.parent = parent;
	return matrix;
}
