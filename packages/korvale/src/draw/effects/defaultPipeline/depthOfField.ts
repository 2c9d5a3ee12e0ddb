import { Vector4 } from "three/webgpu";
import type { DefaultRenderingPipeline } from "../../../postProcesses/index.ts";
import { tsl, type Value } from "../../tsl.ts";
import { distanceAt } from "../depth.ts";
import type { EffectComposer } from "../effectComposer.ts";
import { FullScreenPass, inputTexture, passUv } from "../fullScreenPass.ts";

const { vec2, vec4, mix, max } = tsl;

/** By blur level: the widest blur as a share of the frame's height, and how many samples it is made of. */
const levels = [
	{ reach: 0.012, samples: 16 },
	{ reach: 0.02, samples: 32 },
	{ reach: 0.032, samples: 64 },
];

/** Lengths of the lens are thousandths of a scene unit. */
const perUnit = 1000;

/** The rotation from one sample of the disc to the next, so that they never line up. */
const goldenAngle = Math.PI * (3 - Math.sqrt(5));

/** Sharp at the focus distance, softer before and behind it. */
export class DepthOfFieldStage {
	private readonly input = inputTexture();
	private readonly soft = inputTexture();
	private readonly measuredTexture = inputTexture();
	/** Widest blur as a share of the frame's width and height, and in pixels; number of samples. */
	private readonly disc = new Vector4();
	/** Focus distance, strength. */
	private readonly lens = new Vector4();
	private readonly discValues = tsl.uniform(this.disc, "vec4");
	private readonly lensValues = tsl.uniform(this.lens, "vec4");

	/** One of four pixels: their average would mix what is in focus with what isn't. */
	private readonly measured = new FullScreenPass("measureBlur", () => {
		const size = vec2(tsl.textureSize(this.input, tsl.int(0))).toVar();
		const at = passUv.mul(size).sub(0.25).floor().add(0.5).div(size).toVar();
		return vec4(this.input.sample(at).rgb, this.spreadAt(at));
	});

	private readonly spread = new FullScreenPass("spreadBlur", () => {
		const { x, y, z: maxBlur, w: samples } = this.discValues;
		const size = vec2(tsl.textureSize(this.input, tsl.int(0))).toVar();
		const center = this.input.sample(passUv).toVar();
		const sum = center.rgb.toVar();
		const count = tsl.float(1).toVar();
		/** What lies before this pixel and covers it. */
		const covered = tsl.float(0).toVar();
		tsl.Loop({ start: tsl.int(0), end: tsl.int(samples), type: "int" }, ({ i }) => {
			const index = tsl.float(i).add(0.5);
			const part = index.div(samples).sqrt().toVar();
			const angle = index.mul(goldenAngle);
			const offset = vec2(angle.cos(), angle.sin()).mul(part).mul(vec2(x, y));
			// Whole pixels, for the same reason.
			const other = this.input.sample(passUv.add(offset).mul(size).floor().add(0.5).div(size)).toVar();
			const isBehind = other.a.greaterThan(center.a);
			// Blurred objects in the distance must not run over the sharp edge of what stands before them.
			const reach = isBehind.select(tsl.min(other.a.abs(), center.a.abs()), other.a.abs());
			const weight = reach.sub(part).mul(maxBlur).add(0.5).clamp(0, 1).toVar();
			sum.addAssign(mix(sum.div(count), other.rgb, weight));
			count.addAssign(1);
			covered.addAssign(isBehind.select(0, weight.mul(other.a.lessThan(0).select(1, 0))));
		});
		return vec4(sum.div(count), covered.div(samples).mul(2).clamp(0, 1));
	});

	private readonly join = new FullScreenPass("joinBlur", () => {
		const sharp = this.input.sample(passUv).toVar();
		const own = this.spreadAt(passUv).toVar();
		// The blur has half the size. Of the four pixels around, those count that lie as far from the focus as this one:
		// else all edges that are in focus would fray.
		const size = vec2(tsl.textureSize(this.soft, tsl.int(0))).toVar();
		const corner = passUv.mul(size).sub(0.5).floor().toVar();
		const part = passUv.mul(size).sub(0.5).sub(corner).toVar();
		const sum = vec4(0).toVar();
		const weights = tsl.float(0).toVar();
		for (const [x, y] of [
			[0, 0],
			[1, 0],
			[0, 1],
			[1, 1],
		] as const) {
			const at = corner
				.add(vec2(x + 0.5, y + 0.5))
				.div(size)
				.toVar();
			const near = (x ? part.x : part.x.oneMinus()).mul(y ? part.y : part.y.oneMinus());
			const likeness = tsl.exp(this.measuredTexture.sample(at).a.sub(own).abs().mul(-20));
			const weight = near.add(0.01).mul(likeness.add(0.0001)).toVar();
			sum.addAssign(this.soft.sample(at).mul(weight));
			weights.addAssign(weight);
		}
		const soft = sum.div(weights).toVar();
		const amount = own.abs().mul(this.discValues.z).sub(0.5).clamp(0, 1);
		return vec4(mix(sharp.rgb, soft.rgb, max(amount, soft.a)), sharp.a);
	});

	/** How far a pixel spreads, as a share of the widest blur: below 0 before the focus, above 0 behind it. */
	private spreadAt(at: Value): Value {
		const distance = max(distanceAt(at).mul(perUnit), 0.001).toVar();
		return distance.sub(this.lensValues.x).div(distance).mul(this.lensValues.y).clamp(-1, 1);
	}

	draw({ depthOfField, depthOfFieldBlurLevel }: DefaultRenderingPipeline, composer: EffectComposer): void {
		const { lensSize, fStop, focusDistance, focalLength } = depthOfField;
		const { reach, samples } = levels[depthOfFieldBlurLevel] ?? levels[0]!;
		const maxBlur = reach * composer.height;
		this.disc.set(maxBlur / composer.width, reach, maxBlur, samples);
		const aperture = lensSize / Math.max(fStop, 1e-4);
		const strength = (aperture * focalLength) / Math.max(Math.abs(focusDistance - focalLength), 1e-4);
		this.lens.set(focusDistance, Math.min(strength, 1e6), 0, 0);

		this.input.value = composer.color;
		const measured = composer.render(this.measured, composer.lend(0.5));
		this.input.value = measured.texture;
		const soft = composer.render(this.spread, composer.lend(0.5));
		this.input.value = composer.color;
		this.soft.value = soft.texture;
		this.measuredTexture.value = measured.texture;
		composer.apply(this.join);
		composer.giveBack(measured);
		composer.giveBack(soft);
	}

	dispose(): void {
		for (const pass of [this.measured, this.spread, this.join]) {
			pass.dispose();
		}
	}
}
