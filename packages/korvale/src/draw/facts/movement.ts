// How far each thing has moved by itself since the camera's last picture. The library can't know: it draws lists of meshes
// whose places stand in tables. So each vertex is also put to where it was, with the tables of that time.

import { Matrix4 } from "three/webgpu";
import { formerPlaceRows, placeRows } from "../parameters.ts";
import { tsl, type Value } from "../shaderWords.ts";
import { formerCorner } from "../surface/deformation.ts";
import { putToPlace, readPlace } from "../surface/placement.ts";
import type { SurfaceShape } from "../surface/surfaceShape.ts";

const { vec2, vec3, vec4 } = tsl;

let formerView = new Matrix4();

const viewOfPasses = new Matrix4();

/** From the drawn world to the last picture, for full-screen passes. */
export const passToFormerPicture = tsl.uniform(viewOfPasses, "mat4");

/** The same for surfaces. */
const toFormerPicture = tsl
	.uniform(formerView, "mat4")
	.setGroup(tsl.renderGroup)
	.onRenderUpdate(() => formerView);

export function showFormerView(view: Matrix4): void {
	formerView = view;
	viewOfPasses.copy(view);
}

/** Where the vertex is and where it was, as the camera would have seen both from its former place. */
const seenNow = tsl.varyingProperty("vec3", "factNow");
const seenThen = tsl.varyingProperty("vec3", "factThen");

/** Comes when the vertex stands at its place. */
export function noteMovement(shape: SurfaceShape): void {
	const now = vec3(tsl.positionLocal).toVar();
	const then = vec3(now).toVar();
	// An entry that another mesh had at that time tells nothing.
	tsl.If(formerPlaceRows.row("bones").y.equal(placeRows.row("bones").y), () => {
		then.assign(putToPlace(formerCorner(shape), readPlace(formerPlaceRows)));
	});
	for (const [seen, place] of [
		[seenNow, now],
		[seenThen, then],
	] as const) {
		const clip = toFormerPicture.mul(tsl.modelWorldMatrix.mul(vec4(place, 1))).toVar();
		seen.assign(vec3(clip.xy, clip.w));
	}
}

/** In widths and heights of the picture, to the right and down. */
export function ownMovement(): Value {
	// What was behind the camera has no place in the picture.
	const isSeen = seenNow.z.greaterThan(1e-5).and(seenThen.z.greaterThan(1e-5));
	const way = seenNow.xy.div(seenNow.z).sub(seenThen.xy.div(seenThen.z)).mul(vec2(0.5, -0.5));
	return isSeen.select(way.clamp(-2, 2), vec2(0, 0));
}
