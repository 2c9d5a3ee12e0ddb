import { previousViewProjection } from "../../gbuffer/velocity.ts";
import { tsl, type Value } from "../../tsl.ts";
import { clipToUv, distanceAt, farPlane, worldPositionAt } from "../depth.ts";

/** How far to the right and down what a pixel shows has moved since the previous frame, because the camera has. */
export function cameraVelocity(at: Value): Value {
	const distance = distanceAt(at).toVar();
	// What lies at the far plane, such as the sky, is infinitely far away: only rotation moves it.
	const isFarthest = distance.greaterThan(farPlane.mul(0.999));
	const previous = previousViewProjection.mul(tsl.vec4(worldPositionAt(at, isFarthest.select(distance.mul(1000), distance)), 1)).toVar();
	return previous.w.greaterThan(1e-5).select(at.sub(clipToUv(previous)), tsl.vec2(0, 0));
}
