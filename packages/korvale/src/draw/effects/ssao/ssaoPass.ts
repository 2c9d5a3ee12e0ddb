import { Vector4 } from "three/webgpu";
import type { SSAO2RenderingPipeline } from "../../../postProcesses/index.ts";
import { isUnlit, readNormal } from "../../gbuffer/gbuffer.ts";
import { fogTransmittance } from "../../surface/finishColor.ts";
import { tsl, type Value } from "../../tsl.ts";
import { clipToUv, distanceAt, toClipSpace, viewPositionAt } from "../depth.ts";
import { ditherNoise } from "../ditherNoise.ts";
import type { EffectComposer } from "../effectComposer.ts";
import type { EffectPass } from "../effectPass.ts";
import { FullScreenPass, inputTexture, passUv } from "../fullScreenPass.ts";
import { linearIfDrawn } from "../srgbToLinear.ts";

const { vec2, vec3, vec4, float, int } = tsl;

/** More wouldn't be seen, and could hang the GPU. */
const maxSamples = 64;
const maxNeighbours = 32;

/** Ambient occlusion (SSAO): samples a hemisphere around each pixel for what blocks its light, blurs that, and darkens the frame. */
export class SsaoPass implements EffectPass<SSAO2RenderingPipeline> {
	readonly readsGBuffer = true;
	/** Radius, strength, least rise, least step. */
	private readonly reach = new Vector4();
	/** Samples, farthest distance. */
	private readonly sampling = new Vector4();
	/** Neighbours, softness, tolerance; the width of a step. */
	private readonly blurring = new Vector4();
	/** One step of the blur, which goes across the frame first and then down. */
	private readonly direction = new Vector4();
	private readonly velocityNormal = inputTexture();
	private readonly occlusion = inputTexture();
	private readonly color = inputTexture();
	private readonly isDrawn = tsl.uniform(0, "float");
	private readonly find: FullScreenPass;
	private readonly blur: FullScreenPass;
	private readonly darken: FullScreenPass;

	constructor() {
		const [reach, ray, blurring, direction] = [this.reach, this.sampling, this.blurring, this.direction].map((values) =>
			tsl.uniform(values, "vec4"),
		) as [Value, Value, Value, Value];
		this.find = new FullScreenPass("occlusion", () => vec4(this.findOcclusion(reach, ray), 0, 0, 1));
		this.blur = new FullScreenPass("blurOcclusion", () => vec4(this.blurOcclusion(blurring, direction), 0, 0, 1));
		this.darken = new FullScreenPass("darken", () => {
			const color = linearIfDrawn(this.color, this.isDrawn).toVar();
			const light = tsl.mix(1, this.blurOcclusion(blurring, direction), fogTransmittance(distanceAt(passUv)));
			return vec4(color.rgb.mul(light), color.a);
		});
	}

	acceptsSrgb(): boolean {
		return true;
	}

	draw(effect: SSAO2RenderingPipeline, composer: EffectComposer): void {
		const { radius, totalStrength, minZAspect, epsilon, samples, maxZ } = effect;
		const { width, height } = composer;
		this.reach.set(Math.max(radius, 0), totalStrength, Math.min(Math.max(minZAspect, 0), 1), epsilon);
		this.sampling.set(Math.min(Math.max(Math.round(samples), 1), maxSamples), maxZ, 0, 0);
		this.velocityNormal.value = composer.gbuffer.velocityNormal;
		this.setBlur(effect);
		const occlusion = composer.render(this.find, composer.lend(effect.ratio));
		this.occlusion.value = occlusion.texture;
		this.direction.set(1 / width, 0, 0, 0);
		const blurred = composer.render(this.blur, composer.lend(effect.ratio));
		this.occlusion.value = blurred.texture;
		this.direction.set(0, 1 / height, 0, 0);
		this.color.value = composer.color;
		this.isDrawn.value = composer.isDrawn ? 1 : 0;
		composer.apply(this.darken);
		composer.giveBack(occlusion);
		composer.giveBack(blurred);
	}

	private setBlur({ bypassBlur, expensiveBlur, bilateralSamples, bilateralSoften, bilateralTolerance }: SSAO2RenderingPipeline): void {
		const neighbours = expensiveBlur ? Math.min(Math.max(Math.round(bilateralSamples), 0), maxNeighbours) : 4;
		const softness = expensiveBlur ? Math.min(Math.max(bilateralSoften, 0), 1) : 0.3;
		this.blurring.set(bypassBlur ? 0 : neighbours, softness, Math.max(bilateralTolerance, 0), 0);
	}

	/** How much of its ambient light a pixel keeps. */
	private findOcclusion({ x: radius, y: strength, z: minRise, w: minStep }: Value, { x: samples, y: farthest }: Value): Value {
		const distance = distanceAt(passUv).toVar();
		const light = float(1).toVar();
		tsl.If(distance.lessThan(farthest).and(radius.greaterThan(0), isUnlit(this.velocityNormal.zw).not()), () => {
			const at = viewPositionAt(passUv, distance).toVar();
			const normal = readNormal(this.velocityNormal.zw).toVar();
			// Any two directions along the surface will do.
			const side = tsl
				.normalize(
					tsl.cross(
						normal,
						normal.x
							.abs()
							.greaterThan(0.9)
							.select(vec3(0, 1, 0), vec3(1, 0, 0)),
					),
				)
				.toVar();
			const other = tsl.cross(normal, side).toVar();
			const rotation = ditherNoise()
				.mul(Math.PI * 2)
				.toVar();
			const hidden = float(0).toVar();
			// Depth is stored in steps that grow with the distance.
			const step = radius.mul(minStep).add(distance.mul(0.0005)).toVar();
			const size = vec2(tsl.textureSize(this.velocityNormal, int(0))).toVar();
			tsl.Loop({ start: int(0), end: int(samples), type: "int" }, ({ i }) => {
				const share = float(i).add(0.5).div(samples).toVar();
				const angle = float(i).mul(2.399963).add(rotation).toVar();
				const rise = tsl.mix(minRise, 1, share).toVar();
				const flat = rise.mul(rise).oneMinus().max(0).sqrt().toVar();
				// Near occluders take more light than far ones.
				const length = float(i).mul(0.618034).add(rotation).fract().toVar();
				const ray = side
					.mul(angle.cos().mul(flat))
					.add(other.mul(angle.sin().mul(flat)), normal.mul(rise))
					.mul(radius.mul(tsl.mix(0.05, 1, length.mul(length))));
				const end = at.add(ray).toVar();
				const uv = clipToUv(toClipSpace(end)).clamp(0, 0.9999).mul(size).floor().add(0.5).div(size).toVar();
				const seen = distanceAt(uv).toVar();
				const inFront = end.z.negate().sub(seen).toVar();
				// What stands far in front of the surface hides it from the camera only.
				const isNear = tsl.smoothstep(0, 1, radius.div(distance.sub(seen).abs().max(1e-4)));
				// Of a floor that runs to the horizon, the next pixel is much nearer, and still the same floor.
				const offset = viewPositionAt(uv, seen).sub(at).toVar();
				const rises = offset.dot(normal).greaterThan(offset.length().mul(0.02).add(distance.mul(0.0001)));
				hidden.addAssign(inFront.greaterThan(step).and(rises).select(isNear, 0));
			});
			// What hides a point also keeps off the light that others would throw back to it.
			const taken = hidden.div(samples).mul(1.5);
			const fade = tsl.smoothstep(farthest.mul(0.9), farthest, distance).oneMinus();
			light.assign(taken.mul(strength).mul(fade).oneMinus().clamp(0, 1));
		});
		return light;
	}

	/** A bilateral blur: only pixels of the same surface share their occlusion. */
	private blurOcclusion({ x: neighbours, y: softness, z: tolerance }: Value, { xy: step }: Value): Value {
		const distance = distanceAt(passUv).toVar();
		const allowed = distance.mul(0.01).add(tolerance).toVar();
		const sum = vec2(this.occlusion.x, 1).toVar();
		tsl.Loop({ start: int(0), end: int(neighbours), type: "int" }, ({ i }) => {
			// Half of them on each side.
			const offset = float(i).sub(neighbours.mul(0.5)).toVar();
			const at = passUv.add(step.mul(offset.add(offset.greaterThanEqual(0).select(1, 0)))).toVar();
			const apart = distanceAt(at).sub(distance).div(allowed).toVar();
			const share = offset.div(neighbours.mul(0.5)).toVar();
			const weight = tsl.mix(apart.mul(apart).negate().exp(), 1, softness).mul(share.mul(share).mul(-1.5).exp());
			sum.addAssign(vec2(this.occlusion.sample(at).x, 1).mul(weight));
		});
		return sum.x.div(sum.y);
	}

	dispose(): void {
		for (const pass of [this.find, this.blur, this.darken]) {
			pass.dispose();
		}
	}
}
