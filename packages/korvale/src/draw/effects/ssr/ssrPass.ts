/*
 * Adds reflections of what is on the screen to the frame, in four full-screen draws. `draw` first
 * writes the settings into uniforms, then finds where the rays hit, fetches the colours there,
 * blurs them across, and blends them in while blurring them down. Each step reads what the one
 * before left in the shared inputs, so their order is fixed. The targets are borrowed from the
 * composer and go back at the end.
 */
import { Vector4 } from "three/webgpu";
import type { SSRRenderingPipeline } from "../../../postProcesses/index.ts";
import { readNormal } from "../../gbuffer/gbuffer.ts";
import { tsl, type Value } from "../../tsl.ts";
import { distanceAt, viewDirectionTo, viewPositionAt } from "../depth.ts";
import type { EffectComposer } from "../effectComposer.ts";
import type { EffectPass } from "../effectPass.ts";
import { FullScreenPass, inputTexture, passUv } from "../fullScreenPass.ts";
import { BackFaceDepth } from "./backFaceDepth.ts";
import { traceReflection } from "./traceReflection.ts";

const { vec4, float, int, max } = tsl;

/** A longer search could hang the GPU. */
const maxSteps = 2000;
/** On each side of a pixel. */
const blurSamples = 6;
/** As a share of the frame's height. */
const maxBlur = 0.15;
/** Brighter spots would fall apart into the samples that the blur is made of. */
const maxBrightness = 4;

/**
 * Pairs a vector with the uniform that reads it, so that `draw` can change settings without
 * building the shaders anew.
 */
function numbers() {
	const values = new Vector4();
	return { values, node: tsl.uniform(values, "vec4") };
}

const bit = (isOn: boolean) => (isOn ? 1 : 0);
/** 1 to 5 times smaller than the frame. */
const scaleOf = (downsample: number) => 1 / Math.min(Math.max(Math.round(downsample), 1), 5);

/** Screen-space reflections (SSR): traces a ray for each reflective pixel, blurs what it hits by roughness, and blends it in. */
export class SsrPass implements EffectPass<SSRRenderingPipeline> {
	readonly readsGBuffer = true;
	private readonly backFaces = new BackFaceDepth();
	/** Width, height, 1 when the sky is reflected. */
	private readonly size = numbers();
	/**
	 * Step, most steps, how many to skip against hits on the surface itself.
	 */
	private readonly pace = numbers();
	/**
	 * Farthest distance, thickness, least reflectance.
	 */
	private readonly reach = numbers();
	/**
	 * Flags: clip to the frustum, smooth, thickness from the back faces.
	 */
	private readonly search = numbers();
	private readonly fades = numbers();
	/** Blur with the distance, blur everywhere; one step's direction. */
	private readonly blurring = numbers();
	/** Strength, fall-off. */
	private readonly mirror = numbers();
	private readonly velocityNormal = inputTexture();
	private readonly specularRoughness = inputTexture();
	private readonly far = inputTexture();
	/**
	 * As the later steps read it: xy leads from the pixel to its hit in uv, z is how much the hit
	 * counts, w scales the blur that grows with distance.
	 */
	private readonly rays = inputTexture();
	private readonly color = inputTexture();
	private readonly reflected = inputTexture();
	private readonly find: FullScreenPass;
	private readonly fetch = new FullScreenPass("fetchReflections", () => this.fetchColor());
	private readonly blur = new FullScreenPass("blurReflections", () => this.blurColor());
	private readonly blend = new FullScreenPass("blendReflections", () => this.blendOver());

	constructor() {
		const { size, pace, reach, search, fades, velocityNormal, specularRoughness, far } = this;
		this.find = new FullScreenPass("findReflections", () =>
			traceReflection(
				{ texture: size.node, pace: pace.node, reach: reach.node, search: search.node, fades: fades.node },
				{ velocityNormal, specularRoughness, backFaces: far },
			),
		);
	}

	draw(effect: SSRRenderingPipeline, composer: EffectComposer): void {
		const { width, height } = composer;
		this.setValues(effect, composer);
		this.velocityNormal.value = composer.gbuffer.velocityNormal;
		this.specularRoughness.value = composer.gbuffer.specularRoughness;
		// Otherwise `far` keeps its earlier texture, and the flag in `search` tells the shader so.
		if (effect.enableAutomaticThicknessComputation) {
			const scale = scaleOf(effect.backfaceDepthTextureDownsample);
			this.far.value = this.backFaces.draw(composer.view, Math.ceil(width * scale), Math.ceil(height * scale));
		}
		const rays = composer.render(this.find, composer.lend(scaleOf(effect.ssrDownsample)));
		this.rays.value = rays.texture;
		this.color.value = composer.color;
		const scale = scaleOf(effect.blurDownsample);
		const reflected = composer.render(this.fetch, composer.lend(scale));
		this.reflected.value = reflected.texture;
		// Blur widths are shares of the height, so a step across is scaled by height / width: at
		// 1920 by 1080, a width of 0.1 becomes 0.05625 of the frame's width, 108 pixels either
		// way.
		this.blurring.values.setZ(height / width).setW(0);
		const blurred = composer.render(this.blur, composer.lend(scale));
		this.reflected.value = blurred.texture;
		// The blend calls `blurColor` itself, so the second direction must be set before it.
		this.blurring.values.setZ(0).setW(1);
		composer.apply(this.blend);
		// Only now, since the blend still reads `rays` and `blurred`.
		for (const target of [rays, reflected, blurred]) {
			composer.giveBack(target);
		}
	}

	private setValues(effect: SSRRenderingPipeline, { width, height, view, pixelSize }: EffectComposer): void {
		this.size.values.set(width, height, bit(view.context.look.environment === null), 0);
		this.pace.values.set(Math.max(effect.step, 0.25) * pixelSize, Math.min(effect.maxSteps, maxSteps), effect.selfCollisionNumSkip, 0);
		this.reach.values.set(Math.max(effect.maxDistance, 1e-3), effect.thickness, effect.reflectivityThreshold, 0);
		this.search.values.set(
			bit(effect.clipToFrustum),
			bit(effect.enableSmoothReflections),
			bit(effect.enableAutomaticThicknessComputation),
			0,
		);
		this.fades.values.set(
			bit(effect.attenuateFacingCamera),
			bit(effect.attenuateScreenBorders),
			bit(effect.attenuateIntersectionDistance),
			bit(effect.attenuateBackfaceReflection),
		);
		// This clears the direction in z and w, so `draw` sets it afterwards.
		this.blurring.values.set(Math.max(effect.roughnessFactor, 0), Math.max(effect.blurDispersionStrength, 0), 0, 0);
		this.mirror.values.set(effect.strength, effect.reflectionSpecularFalloffExponent, 0, 0);
	}

	/** The colour that the ray has hit, as far as it counts. */
	private fetchColor(): Value {
		const ray = this.rays.sample(passUv).toVar();
		// Colour and alpha are both multiplied by the weight, so that the blur can average them: a
		// hit that counts half gives half its colour and an alpha of 0.5.
		return vec4(this.color.sample(passUv.add(ray.xy)).rgb.clamp(0, maxBrightness), 1).mul(ray.z);
	}

	/** Along the present direction. */
	private blurColor(): Value {
		const { x: withDistance, y: everywhere, z: stepX, w: stepY } = this.blurring.node;
		// With 0.5 in alpha, factors of 0.2 and 0.03 and a `rays.w` of 0.5, this is 0.5 * (0.1 +
		// 0.03) = 0.065, or 70 pixels of 1080.
		const width = this.specularRoughness.a.mul(withDistance.mul(this.rays.w).add(everywhere)).min(maxBlur).toVar();
		const sum = vec4(this.reflected.sample(passUv)).toVar();
		const weights = float(1).toVar();
		// Below half a pixel the blur would change nothing worth its samples, and the middle one
		// is returned as it is.
		tsl.If(width.mul(this.size.node.y).greaterThan(0.5), () => {
			tsl.Loop({ start: int(-blurSamples), end: int(blurSamples + 1), type: "int" }, ({ i }) => {
				const share = float(i).div(blurSamples).toVar();
				const at = passUv.add(tsl.vec2(stepX, stepY).mul(width.mul(share))).toVar();
				// What doesn't reflect has nothing to add.
				const isMirror = this.reflectanceOf(this.specularRoughness.sample(at))
					.greaterThan(this.reach.node.z)
					.and(i.notEqual(int(0)));
				// Falls from 1 near the middle to 0.61 halfway and 0.14 at the ends. The middle
				// itself gets 0, as `sum` already holds it with weight 1.
				const weight = isMirror.select(share.mul(share).mul(-2).exp(), 0).toVar();
				sum.addAssign(this.reflected.sample(at).mul(weight));
				weights.addAssign(weight);
			});
		});
		// Never a division by zero: `weights` starts at 1 and only grows.
		return sum.div(weights);
	}

	private reflectanceOf(specularRoughness: Value): Value {
		return max(max(specularRoughness.r, specularRoughness.g), specularRoughness.b);
	}

	private blendOver(): Value {
		const { x: strength, y: fallOff } = this.mirror.node;
		const { specularRoughness, color } = this;
		const reflected = this.blurColor().toVar();
		const facing = tsl
			.dot(readNormal(this.velocityNormal.zw), viewDirectionTo(viewPositionAt(passUv, distanceAt(passUv))).negate())
			.clamp(0, 1)
			.toVar();
		// At grazing angles everything reflects more, the smoother the better.
		const edge = facing.oneMinus().pow(5).mul(specularRoughness.a.oneMinus());
		// Seen at `facing` 0.5 with 0.2 in alpha, `edge` is 0.03125 * 0.8 = 0.025, which lifts a
		// specular of 0.04 to 0.064. The lower bound keeps `pow` off a base of 0.
		const share = tsl.mix(specularRoughness.rgb, tsl.vec3(1), edge).max(1e-5).pow(tsl.vec3(fallOff)).toVar();
		// Strength above 1 brightens the reflection but hides no more of the surface: with a share
		// of 0.5, full alpha and strength 2, half the surface stays and the reflection is added
		// once in full.
		const covered = share.mul(reflected.a).mul(strength.clamp(0, 1));
		// The reflection already carries its alpha from `fetchColor`, so it isn't multiplied by it
		// again.
		return vec4(color.rgb.mul(covered.oneMinus()).add(reflected.rgb.mul(share).mul(strength)), color.a);
	}

	dispose(): void {
		this.backFaces.dispose();
		for (const pass of [this.find, this.fetch, this.blur, this.blend]) {
			pass.dispose();
		}
	}
}
