import { type Animation, GetPropertyByPath, type TransformNode } from "korvale";
import { getAnimationTypeForObject } from "korvale-editor-tools";

interface Copyable {
	clone?(): unknown;
}

/** The value that a track with this path animates on the object; undefined if there is none. */
export function readAnimatedValue(object: object, path: string): unknown {
	try {
		return GetPropertyByPath(object, path) ?? undefined;
	} catch {
		return undefined; // it would lead out of the object
	}
}

export const copyValue = <T>(value: T): T => ((value as Copyable | null | undefined)?.clone?.() as T) ?? value;

/**
 * Tracks may come from other kinds of objects. A value of the wrong type would break this one: a mesh without a valid position
 * disappears.
 */
export const fitsTrack = (object: object, track: Animation): boolean =>
	getAnimationTypeForObject(readAnimatedValue(object, track.targetProperty)) === track.dataType;

/** Values that the inspector shows in degrees: rotations, and the angles of sprites, spot lights and orbiting cameras. */
export const isAngle = (path = ""): boolean => /^(rotation(\.[xyz])?|alpha|beta|angle)$/.test(path);

/** Tracks with this path have no effect until the node uses Euler angles. */
export const isTurnedByQuaternion = (object: object, path: string): boolean =>
	path.split(".")[0] === "rotation" && Boolean((object as Partial<TransformNode>).rotationQuaternion);

/**
 * A node ignores its Euler angles while it has a quaternion, as all imported nodes do. Before a track can animate the angles,
 * this replaces the quaternion by the same rotation in angles. The result restores the quaternion.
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
