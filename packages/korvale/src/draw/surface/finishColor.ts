import { tsl, type Value } from "../tsl.ts";
import { drawnSide, meshRows, sceneRows } from "../valueTable.ts";
import { getFogColor } from "./blending.ts";
import { ditherNoise, mapTones, withContrast } from "./imageProcessing.ts";
import type { ShaderVariant } from "./shaderVariant.ts";
import { surfaceRows } from "./surfaceRows.ts";

const { vec3, vec4, mix, max, exp } = tsl;

/** From linear to sRGB values. */
export const linearToSrgb = tsl.Fn(([light]) => {
	const bounded = light!.max(0).toVar();
	return mix(
		bounded.mul(12.92),
		bounded
			.pow(vec3(1 / 2.4))
			.mul(1.055)
			.sub(0.055),
		tsl.step(vec3(0.0031308), bounded),
	);
});

/** Nothing is drawn on the far side of the scene's clip plane. */
export function discardClipped(): void {
	const plane = sceneRows.row("clipPlane");
	tsl.dot(plane.xyz, tsl.positionWorld).add(plane.w).greaterThan(0).discard();
}

/** Surfaces that draw their back faces first are drawn twice, and each time discard the other side. */
export function discardOtherSide(): void {
	const side = drawnSide();
	const isNear = tsl.frontFacing;
	side.lessThan(0).and(isNear).discard();
	side.greaterThan(0).and(isNear.not()).discard();
}

/** Everything that comes after lighting: overlay, fog, tone mapping, and sRGB encoding. */
export function finishColor(lit: Value, variant: ShaderVariant, hasFog: boolean): Value {
	const color = vec3(lit.rgb).toVar();
	if (variant.has("overlay")) {
		color.assign(mix(color, meshRows.row("overlay").rgb, meshRows.row("look").z));
	}
	if (hasFog) {
		color.assign(applyFog(color, variant));
	}
	if (variant.has("processed")) {
		color.assign(applyProcessing(color));
	}
	const shown = linearToSrgb(color);
	// Fog hides the glow that effects make of an alpha above 1.
	const glows = hasFog && variant.has("glowing") && !variant.has("blended");
	const alpha = glows ? lit.a.min(1).add(lit.a.sub(1).max(0).mul(fogTransmittance())) : lit.a;
	return variant.has("premultiplied") ? vec4(shown.mul(alpha), alpha) : vec4(shown, alpha);
}

export function applyFog(light: Value, variant: ShaderVariant): Value {
	const fogColor = variant.has("fogIsBlack") ? vec3(0) : variant.has("fogIsWhite") ? vec3(1) : sceneRows.row("fog").rgb;
	return mix(fogColor, light, fogTransmittance());
}

/** Depth whose steps grow with the distance, so that far surfaces don't flicker. `z` is that of view space. */
export function toLogarithmicDepth(z: Value): Value {
	return z.negate().max(0).add(1).log2().div(tsl.cameraFar.add(1).log2());
}

/** Fog over a colour that is already sRGB, at a distance from the camera. */
export function applyFogToSrgb(srgb: Value, distance: Value, alphaMode: number): Value {
	const grey = getFogColor(alphaMode);
	return mix(grey === null ? linearToSrgb(sceneRows.row("fog").rgb) : vec3(grey), srgb, fogTransmittance(distance));
}

/** 1 before the fog, 0 deep in it. Modes as `Scene.FOGMODE_...`. */
export function fogTransmittance(distance = tsl.positionView.z.abs()): Value {
	const mode = sceneRows.row("fog").w;
	const { x: start, y: end, z: density } = sceneRows.row("fogRange");
	const amount = distance.mul(density).toVar();
	const linear = end.sub(distance).div(max(end.sub(start), 0.0001));
	const exponential = mode.equal(1).select(exp(amount.negate()), exp(amount.mul(amount).negate()));
	return mode.equal(3).select(linear, exponential).clamp(0, 1);
}

/** Exposure, tone mapping, contrast and dithering, as the material's image processing says. */
function applyProcessing(light: Value): Value {
	const { x: exposure, y: contrast, z: curve, w: noise } = surfaceRows.row("processing");
	const color = light.mul(exposure).toVar();
	mapTones(color, curve);
	const srgb = color
		.clamp(0, 1)
		.pow(vec3(1 / 2.2))
		.toVar();
	const result = withContrast(srgb, contrast).add(vec3(ditherNoise().mul(noise)));
	const isPlain = contrast.equal(1).and(noise.equal(0));
	return isPlain.select(color, max(result, 0).pow(vec3(2.2)));
}
