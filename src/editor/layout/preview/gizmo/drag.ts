import { type Node, type Quaternion, type Sprite, type TransformNode, Vector3, writeRotation } from "korvale";
import { isQuaternion, isVector3 } from "../../../../tools/guards/math.ts";
import { isArcRotateCamera } from "../../../../tools/guards/nodes.ts";
import { isSprite } from "../../../../tools/guards/sprites.ts";
import { Orbit } from "../../../edits/orbit.ts";

export type DraggedProperty = "position" | "rotation" | "scaling";

export type Dragged = Node | Sprite;

type Value = Vector3 | Quaternion | Orbit;

/** A sprite has its size where nodes have a scale, and rotates about the view direction alone. */
const spriteValues = {
	position: {
		read: ({ position }: Sprite) => position.clone(),
		write: (sprite: Sprite, value: Vector3) => void sprite.position.copyFrom(value),
	},
	scaling: {
		read: ({ width, height }: Sprite) => new Vector3(width, height, 1),
		write: (sprite: Sprite, { x, y }: Vector3) => void Object.assign(sprite, { width: x, height: y }),
	},
	rotation: {
		read: ({ angle }: Sprite) => new Vector3(0, 0, angle),
		write: (sprite: Sprite, { z }: Vector3) => void (sprite.angle = z),
	},
};

/**
 * The property in which a node stores the value. Rotations are in the quaternion if there is one, or else in the angles; for
 * lights, in the direction.
 */
function findHolder(object: Dragged, property: DraggedProperty): unknown {
	const values = object as unknown as Record<string, unknown>;
	return property === "rotation" ? (values["rotationQuaternion"] ?? values["rotation"] ?? values["direction"]) : values[property];
}

/** The value that a gizmo changes. If an object doesn't have it, nothing is dragged. */
export function readValue(object: Dragged, property: DraggedProperty): Value | null {
	if (isSprite(object)) {
		return spriteValues[property].read(object);
	}
	if (property === "position" && isArcRotateCamera(object)) {
		return new Orbit(object);
	}
	const value = findHolder(object, property);
	return isVector3(value) || isQuaternion(value) ? (value.clone() as Value) : null;
}

export function writeValue(object: Dragged, property: DraggedProperty, value: Value): void {
	if (isSprite(object)) {
		spriteValues[property].write(object, value as Vector3); // as it was read
		return;
	}
	if (value instanceof Orbit) {
		value.apply();
		return;
	}
	if (property === "rotation" && "rotation" in object) {
		writeRotation(object as TransformNode, value); // it was read from there
		return;
	}
	const target = findHolder(object, property);
	if (target instanceof Vector3 && value instanceof Vector3) {
		target.copyFrom(value);
	}
}

const areEqual = (before: Value, after: Value): boolean =>
	before instanceof Orbit ? before.isCurrent : before.asArray().join() === (after as typeof before).asArray().join();

/** One drag, with the values before and after it. */
export class TransformDrag {
	readonly before: Value | null;

	constructor(
		readonly object: Dragged,
		readonly property: DraggedProperty,
	) {
		this.before = readValue(object, property);
	}

	cancel(): void {
		if (this.before) {
			writeValue(this.object, this.property, this.before);
		}
	}

	/** What undo and redo write; null when nothing has changed, as by a drag that is shorter than half a step of the snapping. */
	finish(): { before: Value; after: Value } | null {
		const { before } = this;
		const after = readValue(this.object, this.property);
		return before && after && !areEqual(before, after) ? { before, after } : null;
	}
}
