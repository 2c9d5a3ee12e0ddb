import { type NodeBuilder, type Texture, Vector3 } from "three/webgpu";
import { makePixel } from "../surface/slotTextures.ts";
import { detailsOf } from "../threeInternals/internals.ts";
import { textureInput } from "../threeInternals/textureInput.ts";
import { tsl, type Value } from "../tsl.ts";

const { vec2, vec3, vec4 } = tsl;

const emptyTexture = makePixel(0, 0, 0);
const behind = textureInput(emptyTexture);

const currentClearColor = new Vector3();
/** The scene's clear colour. */
const clearColorNode = tsl
	.uniform(currentClearColor, "vec3")
	.setGroup(tsl.renderGroup)
	.onRenderUpdate(() => currentClearColor);

/** The texture is empty, alpha included, where nothing stands. */
export function setTransmissionTexture(texture: Texture | null, clearColor?: { r: number; g: number; b: number }): void {
	behind.value = texture ?? emptyTexture;
	if (clearColor) {
		currentClearColor.set(clearColor.r, clearColor.g, clearColor.b);
	}
}

/**
 * What is seen through the surface in a direction of view space: linear colour, that of the empty background included, and in
 * alpha whether anything stands there.
 */
export function sampleTransmission(direction: Value, roughness: Value, builder: NodeBuilder): Value {
	// How far the light goes on inside isn't known: a share of the distance looks the same at every size.
	const exit = tsl.positionView.add(direction.mul(tsl.positionView.length().mul(0.25)));
	const clip = tsl.cameraProjectionMatrix.mul(vec4(exit, 1)).toVar();
	const uv = clip.xy.div(clip.w).mul(0.5).add(0.5).clamp(0.001, 0.999).toVar();
	const isFlipped = detailsOf(builder).isFlipY();
	const texture = behind.sample(vec2(uv.x, isFlipped ? uv.y : uv.y.oneMinus()));
	const blur = roughness.mul(vec2(tsl.textureSize(behind, tsl.int(0))).x.log2()).toVar();
	// Coarse mip levels show their texels, unless they are filtered bicubically.
	const seen = blur.greaterThan(0.5).select(tsl.textureBicubicLevel(texture, blur), texture.level(blur)).toVar();
	const empty = seen.a.clamp(0, 1).oneMinus();
	return vec4(seen.rgb.add(clearColorNode.mul(empty)).max(0).pow(vec3(2.2)), seen.a);
}
