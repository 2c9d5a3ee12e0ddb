/*
 * Turns a light's direction vector while the pointer drags around an axis: the constructor stores
 * the starting direction and an angle reader, `apply` turns that start by the angle read from the
 * pointer, and `restore` puts it back.
 */
import { Quaternion } from "../../maths/quaternion.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { Ray } from "../../picking/index.ts";
import type { Node } from "../../scene/node.ts";
import type { Drag } from "../gizmo.ts";
import { clean } from "./rayMaths.ts";
import { angleReader, asSeenByParent, type RotationAxis } from "./rotateDrag.ts";

export interface Aimed {
	direction: Vector3;
}

/** Rotates the direction of a light, which has no rotation, about a world axis. */
export class AimDrag implements Drag {
	private readonly _before: Vector3;
	private readonly _axis: Vector3;
	private readonly _readAngle: (ray: Ray) => number | null;
	private _written = 0;

	constructor(
		private readonly _light: Node & Aimed,
		axis: RotationAxis,
		step: () => number,
		ray: Ray,
	) {
		this._before = _light.direction.clone();
		// The direction is relative to the light's parent, so the world axis is converted once, at
		// the start.
		this._axis = asSeenByParent(_light, axis.direction);
		this._readAngle = angleReader(axis, step, ray);
	}

	apply(ray: Ray): boolean {
		const angle = this._readAngle(ray);
		if (angle === null || angle === this._written) {
			return false;
		}
		this._written = angle;
		const rotation = Quaternion.RotationAxis(this._axis, angle).toRotationMatrix();
		// Starts from the stored direction each time, so rounding errors don't add up from one
		// pointer move to the next.
		const { x, y, z } = Vector3.TransformDirection(this._before, rotation);
		this._light.direction.set(clean(x), clean(y), clean(z));
		return true;
	}

	restore(): void {
		this._light.direction.copyFrom(this._before);
	}
}
