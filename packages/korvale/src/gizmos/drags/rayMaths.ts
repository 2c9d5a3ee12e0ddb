import type { Vector3 } from "../../maths/vector3.ts";
import type { Ray } from "../../picking/index.ts";

/** The intersection of a ray and a plane; null when the ray is parallel to it or leads away from it. */
export function meetPlane(ray: Ray, point: Vector3, normal: Vector3): Vector3 | null {
	const slope = ray.direction.dot(normal);
	if (Math.abs(slope) < 1e-9) {
		return null;
	}
	const distance = point.subtract(ray.origin).dot(normal) / slope;
	return distance >= 0 ? ray.origin.add(ray.direction.scale(distance)) : null;
}

/**
 * How far along an axis (a unit vector) the pointer is. Measured on the plane through the axis that faces the pointer
 * most; `facing` is the direction in which that plane is looked at.
 */
export function measureAlong(ray: Ray, point: Vector3, axis: Vector3, facing: Vector3): number | null {
	const normal = facing.subtract(axis.scale(facing.dot(axis))).normalize();
	return meetPlane(ray, point, normal)?.subtract(point).dot(axis) ?? null;
}

/** The nearest multiple of a step; with a step of 0, the value stays the same. */
export function snap(value: number, step: number): number {
	return step > 0 ? Math.round(value / step) * step : value;
}

/** Removes rounding errors: 9.999999999999998 becomes 10, and values that are tiny compared with `scale` become 0. */
export function clean(value: number, scale = 1): number {
	return Math.abs(value) < 1e-12 * Math.max(1, Math.abs(scale)) ? 0 : Number(value.toPrecision(14));
}
