import type { groupRows, sceneRows } from "../parameters.ts";
import { tsl, type Value } from "../shaderWords.ts";
import type { SurfaceShape } from "./surfaceShape.ts";

const { vec3, vec4, mix } = tsl;

/** From amounts of light to what screens show. */
export const toScreen = tsl.Fn(([light]) => {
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

/** Everything that comes after the light: fog, overlay, and the way to the screen. */
export function finishColor(lit: Value, shape: SurfaceShape, scene: typeof sceneRows, group: typeof groupRows): Value {
	const color = lit.rgb.toVar();
	if (shape.has("overlay")) {
		color.assign(mix(color, group.row("overlay").rgb, group.row("look").z));
	}
	const shown = scene.row("frame").y.greaterThan(0.5).select(toScreen(color), color);
	return vec4(shown, lit.a);
}
