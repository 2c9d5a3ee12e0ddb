import { meshRows } from "../parameters.ts";
import { tsl, type Value } from "../shaderWords.ts";
import type { SurfacePictures } from "./surfacePictures.ts";
import type { SurfaceShape } from "./surfaceShape.ts";

const { vec3, vec4, mix, dot } = tsl;

/** Weights of the colours in the brightness that the eye sees. */
export const brightness = vec3(0.2126, 0.7152, 0.0722);

/** The surface's own colour and transparency, before any light. What is cut out by its alpha isn't drawn. */
export function surfaceColor(shape: SurfaceShape, pictures: SurfacePictures): Value {
	// Lines have no colour but their own.
	const color = vec4(shape.has("lines") ? meshRows.row("line") : pictures.row("color")).toVar();
	if (shape.has("vertexColors")) {
		color.assign(color.mul(tsl.attribute("color", "vec4")));
	}
	const base = pictures.read("base");
	if (base) {
		color.assign(vec4(color.rgb.mul(base.rgb).mul(pictures.level("base")), shape.has("baseAlpha") ? color.a.mul(base.a) : color.a));
	}
	const detail = pictures.read("detail");
	if (detail) {
		const shade = mix(0.5, detail.r, pictures.row("detail").x).mul(2);
		color.assign(vec4(color.rgb.mul(shade), color.a));
	}
	const opacity = pictures.read("opacity");
	if (opacity) {
		const share = shape.has("opacityFromColor") ? dot(opacity.rgb, brightness) : opacity.a;
		color.a.mulAssign(share.mul(pictures.level("opacity")));
	}
	if (shape.has("alphaTest")) {
		color.a.lessThan(pictures.row("emissive").w).discard();
	}
	return vec4(color.rgb, shape.has("blended") ? color.a.mul(meshRows.row("look").x) : 1);
}
