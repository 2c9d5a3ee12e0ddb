import { Quaternion } from "../maths/quaternion.ts";
import type { Vector3 } from "../maths/vector3.ts";

interface Turned {
	rotation: Vector3;
	rotationQuaternion?: Quaternion | null;
}

/**
 * Rotates a node by angles or a quaternion, whichever is at hand. It is written as the one that counts: nodes ignore their angles
 * while they have a quaternion, and animations of the angles only work without one.
 */
export function writeRotation(node: Turned, rotation: Vector3 | Quaternion): void {
	if (node.rotationQuaternion) {
		node.rotationQuaternion.copyFrom(rotation instanceof Quaternion ? rotation : rotation.toQuaternion());
	} else {
		node.rotation.copyFrom(rotation instanceof Quaternion ? rotation.toEulerAngles() : rotation);
	}
}
