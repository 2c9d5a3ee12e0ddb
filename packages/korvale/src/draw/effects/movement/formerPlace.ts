import { passToFormerPicture } from "../../facts/movement.ts";
import { tsl, type Value } from "../../shaderWords.ts";
import { distanceAt, farEnd, onScreen, placeInWorld } from "../depth.ts";

/** How far to the right and down the thing at a place has moved since the last picture, because the camera has. */
export function cameraMovement(at: Value): Value {
	const distance = distanceAt(at).toVar();
	// What lies at the far end, such as the sky, is infinitely far away: only turning moves it.
	const isFarthest = distance.greaterThan(farEnd.mul(0.999));
	const former = passToFormerPicture.mul(tsl.vec4(placeInWorld(at, isFarthest.select(distance.mul(1000), distance)), 1)).toVar();
	return former.w.greaterThan(1e-5).select(at.sub(onScreen(former)), tsl.vec2(0, 0));
}
