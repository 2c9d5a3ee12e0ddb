import { Matrix } from "../../maths/matrix.ts";
import { Quaternion } from "../../maths/quaternion.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { Ray } from "../../picking/index.ts";
import type { Node } from "../../scene/node.ts";
import type { Drag } from "../gizmo.ts";
import { clean, measureAlong, meetPlane, snap } from "./rayMaths.ts";

export interface Turned {
	rotation: Vector3;
	rotationQuaternion?: Quaternion | null;
}

/** Below this slope, the ring is seen from its edge, and the pointer moves along it instead of around it. */
const edgeSlope = 0.2;

export interface RotationAxis {
	center: Vector3;
	/** In world space, a unit vector. */
	direction: Vector3;
	/** The same axis in the node's own space; null for a world axis. */
	own: Vector3 | null;
	radius: number;
}

/** Rotates a node about an axis. A positive angle rotates v towards axis × v. */
export class RotateDrag implements Drag {
	private readonly _before: { rotation: Vector3; quaternion: Quaternion | null };
	private readonly _start: Quaternion;
	private readonly _readAngle: (ray: Ray) => number | null;
	private readonly _getRotation: (angle: number) => Quaternion;
	private _written = 0;

	constructor(
		private readonly _node: Node & Turned,
		axis: RotationAxis,
		step: () => number,
		ray: Ray,
	) {
		const { rotation, rotationQuaternion } = _node;
		this._before = { rotation: rotation.clone(), quaternion: rotationQuaternion?.clone() ?? null };
		this._start = rotationQuaternion?.clone() ?? rotation.toQuaternion();
		this._readAngle = angleReader(axis, step, ray);
		this._getRotation = this._makeRotation(axis);
	}

	/** The node's new rotation for an angle about the axis. */
	private _makeRotation({ direction, own }: RotationAxis): (angle: number) => Quaternion {
		if (own) {
			const parentWorld = this._node.parent?.getWorldMatrix() ?? new Matrix();
			// The gizmo's axis may differ from the node's own one, because a mirrored node has an axis that the gizmo can't show.
			const seen = Vector3.TransformDirection(own, this._start.toRotationMatrix().multiply(parentWorld));
			const side = seen.dot(direction) < 0 ? -1 : 1;
			return (angle) => this._start.multiply(Quaternion.RotationAxis(own, angle * sideOf(parentWorld) * side));
		}
		const axis = asSeenByParent(this._node, direction);
		return (angle) => Quaternion.RotationAxis(axis, angle).multiply(this._start);
	}

	apply(ray: Ray): boolean {
		const angle = this._readAngle(ray);
		if (angle === null || angle === this._written) {
			return false;
		}
		this._written = angle;
		const turned = this._getRotation(angle);
		if (this._node.rotationQuaternion) {
			this._node.rotationQuaternion.copyFrom(turned);
		} else {
			this._node.rotation.copyFrom(nearestAngles(turned.toEulerAngles(), this._node.rotation));
		}
		return true;
	}

	restore(): void {
		this._node.rotation.copyFrom(this._before.rotation);
		if (this._before.quaternion) {
			this._node.rotationQuaternion?.copyFrom(this._before.quaternion);
		}
	}
}

/** Below a mirrored parent, a node rotates in the opposite direction. */
const sideOf = (parentWorld: Matrix) => Math.sign(parentWorld.determinant()) || 1;

/** The rotation axis, converted from world space to the space of the node's parent. */
export function asSeenByParent({ parent }: Node, axis: Vector3): Vector3 {
	const parentWorld = parent?.getWorldMatrix() ?? new Matrix();
	const { x, y, z } = Vector3.TransformDirection(axis, parentWorld.inverse()).normalize().scaleInPlace(sideOf(parentWorld));
	return new Vector3(clean(x), clean(y), clean(z));
}

/** The angle by which the pointer has moved around an axis since the start, in steps; null when it can't be computed. */
export function angleReader(axis: RotationAxis, step: () => number, start: Ray): (ray: Ray) => number | null {
	const read = freeAngleReader(axis, start);
	return (ray) => {
		const angle = read(ray);
		return angle === null ? null : snap(angle, step());
	};
}

function freeAngleReader({ center, direction, radius }: RotationAxis, start: Ray): (ray: Ray) => number | null {
	const grabbed = meetPlane(start, center, direction);
	const slope = Math.abs(start.direction.dot(direction) / start.direction.length());
	if (!grabbed || slope < edgeSlope || Vector3.DistanceSquared(grabbed, center) === 0) {
		// The front half of the ring is nearer to the camera.
		const towardsEye = start.direction.negate();
		const near = towardsEye.subtract(direction.scale(towardsEye.dot(direction))).normalize();
		const along = direction.cross(near).normalize();
		const from = measureAlong(start, center, along, start.direction);
		return (ray) => {
			const to = measureAlong(ray, center, along, start.direction);
			return from === null || to === null ? null : (to - from) / radius;
		};
	}
	const first = grabbed.subtract(center).normalize();
	const second = direction.cross(first);
	let turned = 0;
	return (ray) => {
		const point = meetPlane(ray, center, direction)?.subtract(center);
		if (!point) {
			return null;
		}
		const angle = Math.atan2(point.dot(second), point.dot(first));
		// Angles beyond half a turn are counted on.
		turned += Math.atan2(Math.sin(angle - turned), Math.cos(angle - turned));
		return turned;
	};
}

/**
 * The same orientation, with the Euler angles that are nearest to the current ones: 100° stays 100° and doesn't become (80°,
 * 180°, 180°).
 */
function nearestAngles(angles: Vector3, present: Vector3): Vector3 {
	const near = (angle: number, to: number) => clean(angle + Math.round((to - angle) / (2 * Math.PI)) * 2 * Math.PI);
	const candidates = [angles, new Vector3(Math.PI - angles.x, angles.y + Math.PI, angles.z + Math.PI)].map(
		({ x, y, z }) => new Vector3(near(x, present.x), near(y, present.y), near(z, present.z)),
	);
	candidates.sort((a, b) => Vector3.DistanceSquared(a, present) - Vector3.DistanceSquared(b, present));
	return candidates[0]!;
}
