// What the surroundings give to a surface: reflections, and soft light from all sides.

import { CubeTexture, type Texture } from "three/webgpu";
import { tsl, type Value } from "../shaderWords.ts";
import { slotTexture } from "./slotTextures.ts";
import type { SurfacePictures } from "./surfacePictures.ts";

const { vec2, vec3 } = tsl;

const placeholder = new CubeTexture();
// The library turns cubes that it has drawn itself the other way round, and these all are.
placeholder.isRenderTargetTexture = true;
const cube = tsl.uniformCubeTexture(placeholder);

export function showSurroundings(texture: Texture | null): void {
	cube.value = texture ?? placeholder;
}

function turned(pictures: SurfacePictures, direction: Value): Value {
	const turn = pictures.row("turn");
	return vec3(
		direction.x.mul(turn.x).add(direction.z.mul(turn.y)),
		direction.y,
		direction.z.mul(turn.x).sub(direction.x.mul(turn.y)).mul(turn.z),
	);
}

/** `direction` in the world; `blur` from 0 to 1, as roughness. */
export function lookAround(pictures: SurfacePictures, direction: Value, blur: Value): Value {
	const roughness = blur.clamp();
	const level = pictures.row("turn").w.mul(roughness).mul(roughness.negate().add(2));
	return cube.sample(turned(pictures, direction)).level(level).rgb.mul(pictures.row("reflection").rgb).mul(pictures.row("reflection").w);
}

function panoramaCoordinates(pictures: SurfacePictures, direction: Value): Value {
	const { x, y, z } = turned(pictures, direction);
	return vec2(
		tsl
			.atan(z, x)
			.div(2 * Math.PI)
			.add(0.5),
		y.clamp(-1, 1).acos().div(-Math.PI).add(1),
	);
}

/** Sharp surroundings as they lie behind the surface, for skies. */
export function lookThrough(pictures: SurfacePictures, blur: Value): Value {
	const direction = tsl.positionWorld.sub(tsl.cameraPosition).normalize().toVar();
	const sharp = slotTexture("reflection").sample(panoramaCoordinates(pictures, direction)).level(0).rgb;
	const strength = pictures.row("reflection");
	const weight = blur.div(0.12).clamp();
	return tsl.mix(sharp.mul(strength.rgb).mul(strength.w), lookAround(pictures, direction, blur), weight);
}

/** Texture coordinates of a flat picture that is reflected, by the texture's `coordinatesMode`. */
export function reflectionCoordinates(mode: number, pictures: SurfacePictures): Value {
	const view = tsl.positionViewDirection.negate();
	const mirrored = tsl.reflect(view, tsl.normalView).toVar();
	const inWorld = mirrored.transformDirection(tsl.cameraWorldMatrix);
	const place = (uv: Value) => {
		const at = vec3(uv, 1);
		return vec2(tsl.dot(pictures.row("reflectionU").xyz, at), tsl.dot(pictures.row("reflectionV").xyz, at));
	};
	switch (mode) {
		case 1: {
			// As seen in a polished ball.
			const size = tsl.vec3(mirrored.xy, mirrored.z.add(1)).length().mul(2);
			return place(mirrored.xy.div(tsl.max(size, 1e-4)).add(0.5));
		}
		case 2:
			return place(inWorld.xy.mul(0.5).add(0.5));
		case 4:
			return place(vec2(tsl.screenUV.x, tsl.screenUV.y.oneMinus()));
		case 0:
			return pictures.coordinates("reflection");
		default:
			return panoramaCoordinates(pictures, inWorld);
	}
}
