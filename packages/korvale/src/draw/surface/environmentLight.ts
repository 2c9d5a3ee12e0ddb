// Image-based lighting: reflections and diffuse light from the environment map.

import { CubeTexture, type Texture } from "three/webgpu";
import { tsl, type Value } from "../tsl.ts";
import { slotTexture } from "./slotTextures.ts";
import type { SurfaceTextures } from "./surfaceTextures.ts";

const { vec2, vec3 } = tsl;

const placeholder = new CubeTexture();
// three.js reads rendered cube maps the other way round than loaded ones, and all of these are rendered.
placeholder.isRenderTargetTexture = true;
const cube = tsl.uniformCubeTexture(placeholder);

export function setEnvironment(texture: Texture | null): void {
	cube.value = texture ?? placeholder;
}

function toEnvironment(textures: SurfaceTextures, direction: Value): Value {
	const rotation = textures.row("environmentRotation");
	return vec3(
		direction.x.mul(rotation.x).add(direction.z.mul(rotation.y)),
		direction.y,
		direction.z.mul(rotation.x).sub(direction.x.mul(rotation.y)).mul(rotation.z),
	);
}

/** `direction` in the world; `blur` from 0 to 1, as roughness. `environmentRotation.w` is the last mip level. */
export function sampleEnvironment(textures: SurfaceTextures, direction: Value, blur: Value): Value {
	const roughness = blur.clamp();
	const level = textures.row("environmentRotation").w.mul(roughness).mul(roughness.negate().add(2));
	return cube
		.sample(toEnvironment(textures, direction))
		.level(level)
		.rgb.mul(textures.row("reflection").rgb)
		.mul(textures.row("reflection").w);
}

function panoramaCoordinates(textures: SurfaceTextures, direction: Value): Value {
	const { x, y, z } = toEnvironment(textures, direction);
	return vec2(
		tsl
			.atan(z, x)
			.div(2 * Math.PI)
			.add(0.5),
		y.clamp(-1, 1).acos().div(-Math.PI).add(1),
	);
}

const awayFromCamera = (): Value => tsl.positionWorld.sub(tsl.cameraPosition).normalize();

/** Skybox colour: the panorama, which fades to the prefiltered map with `blur`. */
export function sampleSkybox(textures: SurfaceTextures, blur: Value): Value {
	const direction = awayFromCamera().toVar();
	const sharp = slotTexture("reflection").sample(panoramaCoordinates(textures, direction)).level(0).rgb;
	const strength = textures.row("reflection");
	const weight = blur.div(0.12).clamp();
	return tsl.mix(sharp.mul(strength.rgb).mul(strength.w), sampleEnvironment(textures, direction, blur), weight);
}

/** A flat reflection texture, by its `coordinatesMode`. */
export function sampleReflection(mode: number, textures: SurfaceTextures): Value {
	const texture = slotTexture("reflection");
	// BaseTexture.SKYBOX_MODE, FIXED_EQUIRECTANGULAR_MODE and FIXED_EQUIRECTANGULAR_MIRRORED_MODE show what surrounds the scene.
	if ([5, 8, 9].includes(mode)) {
		const { x, y } = panoramaCoordinates(textures, awayFromCamera().toVar());
		// Where the edges meet, mipmaps would draw a line.
		return texture.sample(vec2(mode === 9 ? x.oneMinus() : x, y)).level(0);
	}
	return texture.sample(reflectionCoordinates(mode, textures));
}

function reflectionCoordinates(mode: number, textures: SurfaceTextures): Value {
	const view = tsl.positionViewDirection.negate();
	const reflected = tsl.reflect(view, tsl.normalView).toVar();
	const inWorld = reflected.transformDirection(tsl.cameraWorldMatrix);
	const uvTransform = (uv: Value) => {
		const at = vec3(uv, 1);
		return vec2(tsl.dot(textures.row("reflectionU").xyz, at), tsl.dot(textures.row("reflectionV").xyz, at));
	};
	switch (mode) {
		// BaseTexture.SPHERICAL_MODE: as seen in a polished sphere (a matcap).
		case 1: {
			const size = tsl.vec3(reflected.xy, reflected.z.add(1)).length().mul(2);
			return uvTransform(reflected.xy.div(tsl.max(size, 1e-4)).add(0.5));
		}
		// BaseTexture.PLANAR_MODE
		case 2:
			return uvTransform(inWorld.xy.mul(0.5).add(0.5));
		// BaseTexture.PROJECTION_MODE
		case 4:
			return uvTransform(vec2(tsl.screenUV.x, tsl.screenUV.y.oneMinus()));
		// BaseTexture.EXPLICIT_MODE
		case 0:
			return textures.coordinates("reflection");
		default:
			return panoramaCoordinates(textures, inWorld);
	}
}
