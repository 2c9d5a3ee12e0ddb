/*
 * Decides which part of the triangle faces the point, first the corners, then the edges, then the
 * inside, using dot products alone. The three difference vectors are scratch space that each call
 * overwrites.
 */
import { Vector3 } from "../maths/vector3.ts";

const [ab, ac, ap] = [new Vector3(), new Vector3(), new Vector3()];

function toRef(from: Vector3, to: Vector3, result: Vector3): Vector3 {
	return result.set(to.x - from.x, to.y - from.y, to.z - from.z);
}

/** The point of a triangle that is nearest to another point. */
export function closestPointOnTriangle(point: Vector3, a: Vector3, b: Vector3, c: Vector3, result: Vector3): Vector3 {
	toRef(a, b, ab);
	toRef(a, c, ac);
	toRef(a, point, ap);
	const along = (u: number, v: number) => result.set(a.x + ab.x * u + ac.x * v, a.y + ab.y * u + ac.y * v, a.z + ab.z * u + ac.z * v);
	const d1 = ab.dot(ap);
	const d2 = ac.dot(ap);
	if (d1 <= 0 && d2 <= 0) {
		return along(0, 0);
	}
	const bb = ab.dot(ab);
	const cc = ac.dot(ac);
	const bc = ab.dot(ac);
	// The same products, as seen from the other two vertices.
	const [d3, d4] = [d1 - bb, d2 - bc];
	if (d3 >= 0 && d4 <= d3) {
		return along(1, 0);
	}
	const [d5, d6] = [d1 - bc, d2 - cc];
	if (d6 >= 0 && d5 <= d6) {
		return along(0, 1);
	}
	// An unscaled weight of corner c: zero or below when the point lies on or beyond the edge from
	// a to b.
	const beyondC = d1 * d4 - d3 * d2;
	if (beyondC <= 0 && d1 >= 0 && d3 <= 0) {
		return along(d1 / (d1 - d3), 0);
	}
	const beyondB = d5 * d2 - d1 * d6;
	if (beyondB <= 0 && d2 >= 0 && d6 <= 0) {
		return along(0, d2 / (d2 - d6));
	}
	const beyondA = d3 * d6 - d5 * d4;
	if (beyondA <= 0 && d4 - d3 >= 0 && d5 - d6 >= 0) {
		// With d4 - d3 = 1 and d5 - d6 = 3 the share is 0.25: three quarters b, one quarter c.
		const share = (d4 - d3) / (d4 - d3 + (d5 - d6));
		return along(1 - share, share);
	}
	const whole = beyondA + beyondB + beyondC;
	// A sum of zero can't be divided by, so corner a stands in.
	return whole === 0 ? along(0, 0) : along(beyondB / whole, beyondC / whole);
}
