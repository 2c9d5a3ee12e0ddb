import { passToFormerPicture } from "../../facts/movement.ts";
import { tsl, type Value } from "../../shaderWords.ts";
import { distanceAt, onScreen, placeInWorld } from "../depth.ts";

/** How far to the right and down the thing at a place has moved since the last picture, because the camera has. */
export function cameraMovement(at: Value): Value {
	const former = passToFormerPicture.mul(tsl.vec4(placeInWorld(at, distanceAt(at)), 1)).toVar();
	return former.w.greaterThan(1e-5).select(at.sub(onScreen(former)), tsl.vec2(0, 0));
}
