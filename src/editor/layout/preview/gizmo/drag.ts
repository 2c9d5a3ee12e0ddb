import { type Node, Quaternion, Vector3 } from "korvale";
import { isQuaternion, isVector3 } from "../../../../tools/guards/math.ts";

export type DraggedProperty = "position" | "rotation" | "scaling";

type Value = Vector3 | Quaternion;

/**
 * The value that a gizmo drags. Rotations live in the quaternion when the node has one. Lights and cameras lack some
 * of these members; then there is nothing to drag.
 */
export function readValue(node: Node, property: DraggedProperty): Value | null {
	const values = node as unknown as Record<string, unknown>;
	const value = property === "rotation" ? (values["rotationQuaternion"] ?? values["rotation"]) : values[property];
	return isVector3(value) || isQuaternion(value) ? (value.clone() as Value) : null;
}

export function writeValue(node: Node, property: DraggedProperty, value: Value): void {
	const values = node as unknown as Record<string, Value | null | undefined>;
	const target = property === "rotation" ? (values["rotationQuaternion"] ?? values["rotation"]) : values[property];
	if (target instanceof Vector3 && value instanceof Vector3) {
		target.copyFrom(value);
	} else if (target instanceof Quaternion && value instanceof Quaternion) {
		target.copyFrom(value);
	}
}

/** One drag: the value before it, and the value when it ends. */
export class TransformDrag {
	readonly before: Value | null;

	constructor(
		readonly node: Node,
		readonly property: DraggedProperty,
	) {
		this.before = readValue(node, property);
	}

	/** What undo and redo write; null when there was nothing to drag. */
	finish(): { before: Value; after: Value } | null {
		const after = readValue(this.node, this.property);
		return this.before && after ? { before: this.before, after } : null;
	}
}
