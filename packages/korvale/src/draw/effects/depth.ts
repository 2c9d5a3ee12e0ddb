// Between places on the screen and places in the world, for effects that are drawn over the whole picture. Their own passes
// have no camera of the scene, so `showLens` comes before them.

import { type Camera as DrawnCamera, Matrix4, type OrthographicCamera, type PerspectiveCamera, type Texture, Vector4 } from "three/webgpu";
import { tsl, type Value } from "../tsl.ts";
import { inputTexture } from "./fullScreenPass.ts";

const { vec2, vec3, vec4 } = tsl;

const depth = inputTexture(true);

const values = { sides: new Vector4(), range: new Vector4(), toWorld: new Matrix4(), toView: new Matrix4(), projection: new Matrix4() };
/** What a step on the screen means at distance 1, and by how much its middle is off. */
const sides = tsl.uniform(values.sides, "vec4");
/** Near and far end, 1 for pictures without perspective, 1 for depth with even steps. */
const range = tsl.uniform(values.range, "vec4");
const cameraToWorld = tsl.uniform(values.toWorld, "mat4");
const worldToCamera = tsl.uniform(values.toView, "mat4");
const projection = tsl.uniform(values.projection, "mat4");

/** Lets the passes that follow look through this camera, at what has been drawn with this depth. */
export function setDepthCamera(camera: DrawnCamera, hasEvenDepth: boolean, texture: Texture): void {
	const { projectionMatrix, matrixWorld, matrixWorldInverse } = camera;
	const { near, far } = camera as PerspectiveCamera | OrthographicCamera; // there are only these two
	const isFlat = !("fov" in camera);
	const e = projectionMatrix.elements;
	const [x, y] = isFlat ? [-e[12], -e[13]] : [e[8], e[9]];
	values.sides.set(1 / e[0], 1 / e[5], x, y);
	values.range.set(near, far, isFlat ? 1 : 0, hasEvenDepth ? 1 : 0);
	values.toWorld.copy(matrixWorld);
	values.toView.copy(matrixWorldInverse);
	values.projection.copy(projectionMatrix);
	depth.value = texture;
}

/** How far away the picture shows something at a place on the screen, along the camera's axis. The far end: nothing is there. */
export function distanceAt(uv: Value): Value {
	const stored = depth.sample(uv).x.toVar();
	const { x: near, y: far, z: isFlat, w: isEven } = range;
	// In this order, for the little that is left of 1 far away.
	const widening = near.mul(far).div(near.add(stored.oneMinus().mul(far.sub(near))));
	const even = tsl.mix(near, far, stored);
	const grown = stored.mul(far.add(1).log2()).exp2().sub(1);
	return isEven.greaterThan(0.5).select(grown, isFlat.greaterThan(0.5).select(even, widening));
}

/** The place in the camera's space that a place on the screen shows at a distance along the camera's axis. */
export function viewPositionAt(uv: Value, distance: Value): Value {
	const across = vec2(uv.x.mul(2).sub(1), uv.y.mul(-2).add(1)).add(sides.zw).mul(sides.xy);
	return vec3(range.z.greaterThan(0.5).select(across, across.mul(distance)), distance.negate());
}

export function worldPositionAt(uv: Value, distance: Value): Value {
	return cameraToWorld.mul(vec4(viewPositionAt(uv, distance), 1)).xyz;
}

/** From the world to the camera's space: a place (1 behind it), or a way (0). */
export function toViewSpace(vector: Value, w: 0 | 1 = 1): Value {
	return worldToCamera.mul(vec4(vector, w)).xyz;
}

/** Where a place or a way in the camera's space leads on the screen, before perspective. */
export function toClipSpace(vector: Value, w: 0 | 1 = 1): Value {
	return projection.mul(vec4(vector, w));
}

/** The place on the screen that `clipOfView` tells. */
export function clipToUv(clip: Value): Value {
	const { x, y } = clip.xy.div(clip.w);
	return vec2(x.mul(0.5).add(0.5), y.mul(-0.5).add(0.5));
}

/** The camera's near end, from which on there is air. */
export const nearPlane = range.x;

/** The camera's far end: nothing stands there. */
export const farPlane = range.y;

/** The way from the camera to a place in its space. */
export function viewDirectionTo(placeInView: Value): Value {
	return range.z.greaterThan(0.5).select(vec3(0, 0, -1), placeInView.normalize());
}
