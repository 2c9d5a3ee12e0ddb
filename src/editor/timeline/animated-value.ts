import { type Animation, GetPropertyByPath, type TransformNode } from "korvale";
import { getAnimationTypeForObject } from "korvale-editor-tools";

interface Copyable {
	clone?(): unknown;
}

/** What a track of this path animates on the object; undefined where the path leads to nothing. */
export function readAnimatedValue(object: object, path: string): unknown {
	try {
		return GetPropertyByPath(object, path) ?? undefined;
	} catch {
		return undefined; // it would lead out of the object
	}
}

export const copyValue = <T>(value: T): T => ((value as Copyable | null | undefined)?.clone?.() as T) ?? value;

/** Tracks come from other kinds of objects, too. A value of another type would spoil this one: a mesh without a position vanishes. */
export const fitsTrack = (object: object, track: Animation): boolean =>
	getAnimationTypeForObject(readAnimatedValue(object, track.targetProperty)) === track.dataType;

/** A track of this path does nothing before the node changes over to angles. */
export const isTurnedByQuaternion = (object: object, path: string): boolean =>
	path.split(".")[0] === "rotation" && Boolean((object as Partial<TransformNode>).rotationQuaternion);

/**
 * The Euler angles of a node don't count while it has a quaternion, as all imported ones. Before a track may animate them, it
 * changes over to the same angles. The result brings the quaternion back.
 */
export function rotateByEulerAngles(object: object, path: string): () => void {
	const node = object as Partial<TransformNode>; // only these have a quaternion
	const { rotation, rotationQuaternion } = node;
	if (!rotation || !rotationQuaternion || !isTurnedByQuaternion(object, path)) {
		return () => {};
	}
	const before = rotation.clone();
	rotation.copyFrom(rotationQuaternion.toEulerAngles());
	node.rotationQuaternion = null;
	return () => {
		rotation.copyFrom(before);
		node.rotationQuaternion = rotationQuaternion;
	};
}
