// Image processing: exposure, tone mapping, contrast and dithering, for single surfaces and for whole frames.

import { tsl, type Value } from "../tsl.ts";

const { vec3, mix, max, If, exp } = tsl;

/** Tone mapping. `curve`: a `TonemappingOperator`; any other number changes nothing. */
export function mapTones(color: Value, curve: Value): void {
	If(curve.equal(0), () => {
		const filmic = (value: Value) =>
			value
				.mul(value.mul(0.15).add(0.05))
				.add(0.004)
				.div(value.mul(value.mul(0.15).add(0.5)).add(0.06))
				.sub(0.0667);
		color.assign(filmic(color.mul(2)).div(filmic(vec3(11.2))));
	})
		.ElseIf(curve.equal(1), () => {
			color.assign(color.div(color.add(1)));
		})
		.ElseIf(curve.equal(2), () => {
			const lifted = max(color.sub(0.004), 0).toVar();
			const shown = lifted.mul(lifted.mul(6.2).add(0.5)).div(lifted.mul(lifted.mul(6.2).add(1.7)).add(0.06));
			// This curve ends in gamma-encoded values; what comes next expects linear ones.
			color.assign(shown.pow(vec3(2.2)));
		})
		.ElseIf(curve.equal(3), () => {
			color.assign(exp(color.negate()).oneMinus());
		});
}

/** Contrast works on gamma-encoded values from 0 to 1, as the eye sees them. */
export function withContrast(srgb: Value, contrast: Value): Value {
	const steep = srgb.mul(srgb).mul(vec3(3).sub(srgb.mul(2)));
	return contrast.lessThan(1).select(mix(vec3(0.5), srgb, contrast), mix(srgb, steep, contrast.sub(1).clamp(0, 1)));
}

/** From -0.5 to 0.5, another number for each pixel: it hides the banding of gradients. */
export function ditherNoise(): Value {
	return tsl.dot(tsl.screenCoordinate.xy, tsl.vec2(12.9898, 78.233)).sin().mul(43758.5453).fract().sub(0.5);
}
