// How far each object has moved since the camera's previous frame. three.js can't compute this, because it draws lists of meshes
// whose transforms are in tables. Therefore each vertex is also transformed with the tables of that frame.

import { Matrix4 } from "three/webgpu";
import { previousPosition } from "../surface/deformation.ts";
import { applyTransform, readTransform } from "../surface/instanceTransform.ts";
import type { ShaderVariant } from "../surface/shaderVariant.ts";
import { tsl, type Value } from "../tsl.ts";
import { previousTransformRows, transformRows } from "../valueTable.ts";

const { vec2, vec3, vec4 } = tsl;

let previousView = new Matrix4();

const viewOfPasses = new Matrix4();

/** From three.js world space (z mirrored) to the previous frame's clip space, for full-screen passes. */
export const previousViewProjection = tsl.uniform(viewOfPasses, "mat4");

/** The same for surfaces. */
const previousObjectProjection = tsl
	.uniform(previousView, "mat4")
	.setGroup(tsl.renderGroup)
	.onRenderUpdate(() => previousView);

export function setPreviousView(view: Matrix4): void {
	previousView = view;
	viewOfPasses.copy(view);
}

/** Where the vertex is and where it was, both projected as in the previous frame. */
const seenNow = tsl.varyingProperty("vec3", "gbufferNow");
const seenThen = tsl.varyingProperty("vec3", "gbufferThen");

/** Comes when the vertex is transformed. */
export function writeVelocity(variant: ShaderVariant): void {
	const now = vec3(tsl.positionLocal).toVar();
	const then = vec3(now).toVar();
	// If the entry belonged to another mesh at that time, there is no velocity.
	tsl.If(previousTransformRows.row("bones").y.equal(transformRows.row("bones").y), () => {
		then.assign(applyTransform(previousPosition(variant), readTransform(previousTransformRows)));
	});
	for (const [seen, position] of [
		[seenNow, now],
		[seenThen, then],
	] as const) {
		const clip = previousObjectProjection.mul(tsl.modelWorldMatrix.mul(vec4(position, 1))).toVar();
		seen.assign(vec3(clip.xy, clip.w));
	}
}

/** In widths and heights of the frame, to the right and down. */
export function objectVelocity(): Value {
	// Something behind the camera has no position on the screen.
	const isSeen = seenNow.z.greaterThan(1e-5).and(seenThen.z.greaterThan(1e-5));
	const offset = seenNow.xy.div(seenNow.z).sub(seenThen.xy.div(seenThen.z)).mul(vec2(0.5, -0.5));
	return isSeen.select(offset.clamp(-2, 2), vec2(0, 0));
}
