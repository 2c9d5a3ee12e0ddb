// Converts between screen and world positions by the depth buffer, for full-screen passes. These have no camera of the scene,
// so `setDepthCamera` comes before them.

import { type Camera as DrawnCamera, Matrix4, type OrthographicCamera, type PerspectiveCamera, type Texture, Vector4 } from "three/webgpu";
import { tsl, type Value } from "../tsl.ts";
import { inputTexture } from "./fullScreenPass.ts";

const { vec2, vec3, vec4 } = tsl;

const depth = inputTexture(true);

const values = { screen: new Vector4(), range: new Vector4(), toWorld: new Matrix4(), toView: new Matrix4(), projection: new Matrix4() };
/** Size of the screen at distance 1, and by how much its centre is off. */
const screen = tsl.uniform(values.screen, "vec4");
/** Near and far plane, 1 for orthographic cameras, 1 for logarithmic depth. */
const range = tsl.uniform(values.range, "vec4");
const cameraToWorld = tsl.uniform(values.toWorld, "mat4");
const worldToCamera = tsl.uniform(values.toView, "mat4");
const projection = tsl.uniform(values.projection, "mat4");

/** Sets the camera and depth buffer for the passes that follow. */
export function setDepthCamera(camera: DrawnCamera, hasLogarithmicDepth: boolean, texture: Texture): void {
	const { projectionMatrix, matrixWorld, matrixWorldInverse } = camera;
	const { near, far } = camera as PerspectiveCamera | OrthographicCamera; // there are only these two
	const isOrthographic = !("fov" in camera);
	const e = projectionMatrix.elements;
	const [x, y] = isOrthographic ? [-e[12], -e[13]] : [e[8], e[9]];
	values.screen.set(1 / e[0], 1 / e[5], x, y);
	values.range.set(near, far, isOrthographic ? 1 : 0, hasLogarithmicDepth ? 1 : 0);
	values.toWorld.copy(matrixWorld);
	values.toView.copy(matrixWorldInverse);
	values.projection.copy(projectionMatrix);
	depth.value = texture;
}

/** Distance of what a pixel shows, along the camera's axis. At the far plane nothing is there. */
export function distanceAt(uv: Value): Value {
	const stored = depth.sample(uv).x.toVar();
	const { x: near, y: far, z: isOrthographic, w: isLogarithmic } = range;
	// In this order, for the little that is left of 1 far away.
	const perspective = near.mul(far).div(near.add(stored.oneMinus().mul(far.sub(near))));
	const linear = tsl.mix(near, far, stored);
	const logarithmic = stored.mul(far.add(1).log2()).exp2().sub(1);
	return isLogarithmic.greaterThan(0.5).select(logarithmic, isOrthographic.greaterThan(0.5).select(linear, perspective));
}

/** The position in view space that a pixel shows at a distance along the camera's axis. */
export function viewPositionAt(uv: Value, distance: Value): Value {
	const across = vec2(uv.x.mul(2).sub(1), uv.y.mul(-2).add(1)).add(screen.zw).mul(screen.xy);
	return vec3(range.z.greaterThan(0.5).select(across, across.mul(distance)), distance.negate());
}

export function worldPositionAt(uv: Value, distance: Value): Value {
	return cameraToWorld.mul(vec4(viewPositionAt(uv, distance), 1)).xyz;
}

/** From the world to view space: a position (`w` 1) or a direction (0). */
export function toViewSpace(vector: Value, w: 0 | 1 = 1): Value {
	return worldToCamera.mul(vec4(vector, w)).xyz;
}

/** Clip space of a position or direction in view space, before perspective division. */
export function toClipSpace(vector: Value, w: 0 | 1 = 1): Value {
	return projection.mul(vec4(vector, w));
}

/** The pixel of a position in clip space, as texture coordinates. */
export function clipToUv(clip: Value): Value {
	const { x, y } = clip.xy.div(clip.w);
	return vec2(x.mul(0.5).add(0.5), y.mul(-0.5).add(0.5));
}

/** Distance of the near plane, from which on there is fog. */
export const nearPlane = range.x;

/** Distance of the far plane: nothing stands there. */
export const farPlane = range.y;

/** The direction from the camera to a position in view space. */
export function viewDirectionTo(viewPosition: Value): Value {
	return range.z.greaterThan(0.5).select(vec3(0, 0, -1), viewPosition.normalize());
}

/** For surfaces that are drawn again: leaves out what something in the frame hides. */
export function discardHidden(): void {
	// Depth has steps.
	tsl.positionView.z.negate().mul(0.99).greaterThan(distanceAt(tsl.screenUV)).discard();
}
