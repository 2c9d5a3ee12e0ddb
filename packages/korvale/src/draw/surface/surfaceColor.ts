/*
 * Builds a surface's unlit colour by multiplying its row of the table with vertex colours and
 * whichever textures it has. Alpha gathers its factors along the way and is tested once those of
 * the textures are in.
 */
import { tsl, type Value } from "../tsl.ts";
import { meshRows } from "../valueTable.ts";
import type { ShaderVariant } from "./shaderVariant.ts";
import type { SurfaceTextures } from "./surfaceTextures.ts";

const { vec3, vec4, mix, dot } = tsl;

/** Luminance weights of linear colours. */
export const brightness = vec3(0.2126, 0.7152, 0.0722);

/** The surface's own colour and transparency, before any light. What its alpha cuts out is discarded. */
export function surfaceColor(variant: ShaderVariant, textures: SurfaceTextures): Value {
	// Lines have no colour but their own.
	const color = vec4(variant.has("lines") ? meshRows.row("line") : textures.row("color")).toVar();
	if (variant.has("vertexColors")) {
		color.assign(color.mul(tsl.attribute("color", "vec4")));
	}
	const base = textures.read("base");
	if (base) {
		color.assign(vec4(color.rgb.mul(base.rgb).mul(textures.level("base")), variant.has("baseAlpha") ? color.a.mul(base.a) : color.a));
	}
	const detail = textures.read("detail");
	if (detail) {
		// A detail of 0.5 is neutral: at full strength 0.75 multiplies the colour by 1.5, and at
		// strength 0 the factor is 1.
		const detailColor = mix(0.5, detail.r, textures.row("detail").x).mul(2);
		color.assign(vec4(color.rgb.mul(detailColor), color.a));
	}
	const opacity = textures.read("opacity");
	if (opacity) {
		const share = variant.has("opacityFromColor") ? dot(opacity.rgb, brightness) : opacity.a;
		color.a.mulAssign(share.mul(textures.level("opacity")));
	}
	if (variant.has("alphaTest")) {
		// Tests alpha before the `look` row scales it, so that factor never cuts holes.
		color.a.lessThan(textures.row("emissive").w).discard();
	}
	return vec4(color.rgb, variant.has("blended") ? color.a.mul(meshRows.row("look").x) : 1);
}
