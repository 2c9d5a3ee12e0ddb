/*
 * Runs one full-screen pass over the composer's colour, which scales the colour, adds its
 * difference from the four neighbours and then noise. `draw` fills the uniforms and the input
 * before `applyResult` runs the pass. Both effects share that pass: one that is off gets numbers
 * that leave the colour as it is.
 */
import { Vector4 } from "three/webgpu";
import type { DefaultRenderingPipeline } from "../../../postProcesses/index.ts";
import { tsl } from "../../tsl.ts";
import type { EffectComposer } from "../effectComposer.ts";
import { FullScreenPass, inputTexture, passUv } from "../fullScreenPass.ts";
import { applyResult, type Result } from "./result.ts";

/** Sharpening and film grain. Takes sRGB values. */
export class Finish {
	private readonly input = inputTexture();
	/** Strength of edges, colour and grain, and the seed of the grain. */
	private readonly numbers = new Vector4();
	private readonly pixelSize = tsl.uniform(1, "float");
	private readonly isLinear = tsl.uniform(0, "float");
	private readonly pass = new FullScreenPass("finish", () => {
		const values = tsl.uniform(this.numbers, "vec4");
		const pixel = tsl
			.vec2(this.pixelSize)
			.div(tsl.vec2(tsl.textureSize(this.input, tsl.int(0))))
			.toVar();
		const srgbAt = (x: number, y: number) => this.input.sample(passUv.add(pixel.mul(tsl.vec2(x, y)))).rgb;
		const color = this.input.sample(passUv).toVar();
		const srgb = color.rgb;
		const around = srgbAt(-1, 0).add(srgbAt(1, 0), srgbAt(0, -1), srgbAt(0, 1));
		// Zero on flat areas, so only edges change: 0.6 among four neighbours of 0.5 gives 2.4 - 2
		// = 0.4.
		const edge = srgb.mul(4).sub(around);
		const seed = tsl.vec2(12.9898, 78.233);
		// Flooring gives a whole block one value: with a `pixelSize` of 2, 4.5 and 5.5 both fall
		// into cell 2. Centred on 0, grain darkens as much as it brightens.
		const noise = tsl.dot(tsl.screenCoordinate.xy.div(this.pixelSize).floor().add(values.w), seed).sin().mul(43758.5453).fract().sub(0.5);
		const result = srgb.mul(values.y).add(edge.mul(values.x)).add(noise.mul(values.z)).max(0).toVar();
		return tsl.vec4(this.isLinear.greaterThan(0.5).select(tsl.sRGBTransferEOTF(result), result), color.a);
	});

	draw({ sharpenEnabled, sharpen, grainEnabled, grain }: DefaultRenderingPipeline, composer: EffectComposer, result: Result): void {
		const grains = grainEnabled ? grain.intensity / 255 : 0;
		// Another seed for each draw moves the grain; a fixed 0 keeps it still.
		const which = grain.animated ? Math.floor(Math.random() * 1000) : 0;
		this.numbers.set(sharpenEnabled ? sharpen.edgeAmount : 0, sharpenEnabled ? sharpen.colorAmount : 1, grains, which);
		this.pixelSize.value = composer.pixelSize;
		this.input.value = composer.color;
		this.isLinear.value = result === "linear" ? 1 : 0;
		applyResult(composer, this.pass, result);
	}

	dispose(): void {
		this.pass.dispose();
	}
}
