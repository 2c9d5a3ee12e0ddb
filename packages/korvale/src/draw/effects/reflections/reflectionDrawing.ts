/*
 * Lays reflections over a picture in four passes: find traces rays, fetch takes the colours they
 * hit, blur spreads these sideways, and lay spreads them up and down while it mixes them in. The
 * passes share uniforms and input pictures, which draw fills anew right before the pass that reads
 * them, so their order matters. Rays and blur may run at smaller sizes than the picture.
 */
import { Vector4 } from "three/webgpu";
import type { SSRRenderingPipeline } from "../../../postProcesses/index.ts";
import { readNormal } from "../../facts/sceneFacts.ts";
import { tsl, type Value } from "../../shaderWords.ts";
import { distanceAt, lookTo, placeInView } from "../depth.ts";
import type { EffectDrawing } from "../effectDrawing.ts";
import type { EffectView } from "../effectView.ts";
import { inputPicture, Pass, place } from "../pass.ts";
import { FarSides } from "./farSides.ts";
import { findReflection } from "./findReflection.ts";

const { vec4, float, int, max } = tsl;

/** A longer search could stop the graphics card. */
const mostLooks = 2000;
/** On each side of a pixel. */
const neighbours = 6;
/** Of the picture's height. */
const widestBlur = 0.15;
/** Brighter spots would fall apart into the points that the blur is made of. */
const brightest = 4;

/**
 * The uniform keeps hold of the vector, so writing into values changes what the shader reads
 * without building it again.
 */
function numbers() {
	const values = new Vector4();
	return { values, node: tsl.uniform(values, "vec4") };
}

const bit = (isOn: boolean) => (isOn ? 1 : 0);
/** 1 to 5 times smaller than the picture. */
const scaleOf = (downsample: number) => 1 / Math.min(Math.max(Math.round(downsample), 1), 5);

/** Finds for each polished place what it mirrors, fetches its colours, blurs them where the place is rough, and lays them over. */
export class ReflectionDrawing implements EffectDrawing<SSRRenderingPipeline> {
	readonly readsFacts = true;
	private readonly farSides = new FarSides();
	/** Width, height, 1 when the sky is mirrored. */
	private readonly size = numbers();
	private readonly pace = numbers();
	private readonly reach = numbers();
	private readonly search = numbers();
	private readonly fades = numbers();
	/** Blur with the distance, blur everywhere; one step's direction. */
	private readonly blurring = numbers();
	/** Strength, fall-off. */
	private readonly mirror = numbers();
	private readonly way = inputPicture();
	private readonly gloss = inputPicture();
	private readonly far = inputPicture();
	private readonly rays = inputPicture();
	private readonly color = inputPicture();
	private readonly mirrored = inputPicture();
	private readonly find: Pass;
	private readonly fetch = new Pass("fetchReflections", () => this.fetchColor());
	private readonly blur = new Pass("blurReflections", () => this.blurColor());
	private readonly lay = new Pass("layReflections", () => this.layOver());

	constructor() {
		const { size, pace, reach, search, fades, way, gloss, far } = this;
		this.find = new Pass("findReflections", () =>
			findReflection(
				{ picture: size.node, pace: pace.node, reach: reach.node, search: search.node, fades: fades.node },
				{ way, gloss, farSides: far },
			),
		);
	}

	draw(effect: SSRRenderingPipeline, view: EffectView): void {
		const { width, height } = view;
		this.takeValues(effect, view);
		this.way.value = view.facts.way;
		this.gloss.value = view.facts.gloss;
		// When this is off, the far picture keeps its former texture, and the third number of
		// search tells the shader that it doesn't count.
		if (effect.enableAutomaticThicknessComputation) {
			// A downsample of 3 makes a width of 1000 into 334, rounded up so that no side becomes
			// 0; a downsample of 9 counts as 5.
			const scale = scaleOf(effect.backfaceDepthTextureDownsample);
			this.far.value = this.farSides.draw(view.picture, Math.ceil(width * scale), Math.ceil(height * scale));
		}
		const rays = view.render(this.find, view.lend(scaleOf(effect.ssrDownsample)));
		this.rays.value = rays.texture;
		this.color.value = view.color;
		const scale = scaleOf(effect.blurDownsample);
		const mirrored = view.render(this.fetch, view.lend(scale));
		this.mirrored.value = mirrored.texture;
		// Blur widths are shares of the picture's height, so the sideways step is scaled: at 1600
		// by 800 a width of 0.1 becomes 0.05 of the width, which is 80 pixels, as many as up and
		// down.
		this.blurring.values.setZ(height / width).setW(0);
		const blurred = view.render(this.blur, view.lend(scale));
		this.mirrored.value = blurred.texture;
		// Now the direction is downwards, for the second half of the blur, which runs inside the
		// lay pass at the size of the picture.
		this.blurring.values.setZ(0).setW(1);
		view.paint(this.lay);
		// The targets go back after the last pass has read them. Given back earlier, the mirrored
		// one could be lent again as the target of the very blur that reads it.
		for (const target of [rays, mirrored, blurred]) {
			view.giveBack(target);
		}
	}

	private takeValues(effect: SSRRenderingPipeline, { width, height, picture }: EffectView): void {
		this.size.values.set(width, height, bit(picture.stage.look.environment === null), 0);
		// Keeps the search moving and finite: a step of 0 or less becomes 0.25, and 5000 steps
		// become 2000.
		this.pace.values.set(Math.max(effect.step, 0.25), Math.min(effect.maxSteps, mostLooks), effect.selfCollisionNumSkip, 0);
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
		// The direction is cleared here, so draw must call this before it sets one.
		this.blurring.values.set(Math.max(effect.roughnessFactor, 0), Math.max(effect.blurDispersionStrength, 0), 0, 0);
		this.mirror.values.set(effect.strength, effect.reflectionSpecularFalloffExponent, 0, 0);
	}

	/** The colour that the ray has hit, as far as it counts. */
	private fetchColor(): Value {
		// x and y lead from this place to the one that was hit, z is how much the hit counts, and
		// w is the distance that widens the blur.
		const ray = this.rays.sample(place).toVar();
		// Alpha takes the same factor as the colour: a hit of 0.8 that counts half is stored as
		// 0.4 with alpha 0.5. So misses, which count 0, don't tint their neighbours in the blur.
		return vec4(this.color.sample(place.add(ray.xy)).rgb.clamp(0, brightest), 1).mul(ray.z);
	}

	/** Along the present direction. */
	private blurColor(): Value {
		const { x: withDistance, y: everywhere, z: stepX, w: stepY } = this.blurring.node;
		// Roughness scales the width: 0.5 * (0.1 * 2 + 0.04) gives 0.12 of the height, while
		// anything above 0.15 is cut.
		const width = this.gloss.a.mul(withDistance.mul(this.rays.w).add(everywhere)).min(widestBlur).toVar();
		const sum = vec4(this.mirrored.sample(place)).toVar();
		// The middle counts as 1 from the start, which is why the loop leaves out 0, and why the
		// division at the end never meets a sum of 0.
		const weights = float(1).toVar();
		// A blur of less than half a pixel wouldn't show, so smooth places skip the loop.
		tsl.If(width.mul(this.size.node.y).greaterThan(0.5), () => {
			tsl.Loop({ start: int(-neighbours), end: int(neighbours + 1), type: "int" }, ({ i }) => {
				const share = float(i).div(neighbours).toVar();
				const at = place.add(tsl.vec2(stepX, stepY).mul(width.mul(share))).toVar();
				// What doesn't mirror has nothing to add.
				const isMirror = this.shineOf(this.gloss.sample(at))
					.greaterThan(this.reach.node.z)
					.and(i.notEqual(int(0)));
				// A bell curve: halfway out the weight is exp(-0.5), about 0.61, and at the rim
				// exp(-2), about 0.14.
				const weight = isMirror.select(share.mul(share).mul(-2).exp(), 0).toVar();
				sum.addAssign(this.mirrored.sample(at).mul(weight));
				weights.addAssign(weight);
			});
		});
		return sum.div(weights);
	}

	private shineOf(gloss: Value): Value {
		// The strongest channel decides, so a tinted metal counts as a mirror even if it reflects
		// just one colour.
		return max(max(gloss.r, gloss.g), gloss.b);
	}

	private layOver(): Value {
		const { x: strength, y: fallOff } = this.mirror.node;
		const { gloss, color } = this;
		const mirrored = this.blurColor().toVar();
		// 1 where the surface is seen straight on, 0 where the look only grazes it.
		const facing = tsl
			.dot(readNormal(this.way.zw), lookTo(placeInView(place, distanceAt(place))).negate())
			.clamp(0, 1)
			.toVar();
		// At grazing angles everything mirrors more, the smoother the better.
		const edge = facing.oneMinus().pow(5).mul(gloss.a.oneMinus());
		// The lower limit keeps pow defined where a channel reflects nothing. With a fall-off of
		// 3, a share of 0.5 shrinks to 0.125.
		const share = tsl.mix(gloss.rgb, tsl.vec3(1), edge).max(1e-5).pow(tsl.vec3(fallOff)).toVar();
		// Strength may exceed 1 to brighten reflections, but what they cover may not: a cover of 2
		// would subtract the picture from itself.
		const covered = share.mul(mirrored.a).mul(strength.clamp(0, 1));
		// The mirrored colour already contains its alpha, so it isn't multiplied by it again.
		return vec4(color.rgb.mul(covered.oneMinus()).add(mirrored.rgb.mul(share).mul(strength)), color.a);
	}

	dispose(): void {
		this.farSides.dispose();
		for (const pass of [this.find, this.fetch, this.blur, this.lay]) {
			pass.dispose();
		}
	}
}
