import { type Color, Matrix4 } from "three/webgpu";
import type { Light } from "../../../lights/index.ts";
import type { VolumetricLighting, VolumetricSettings } from "../../../postProcesses/volumetricLighting.ts";
import { countChanges } from "../../changes.ts";
import type { SceneContext } from "../../frame/renderView.ts";
import type { ViewSnapshot } from "../../frame/viewSnapshot.ts";
import { tsl, type Value } from "../../tsl.ts";
import { clipToUv } from "../depth.ts";
import type { EffectComposer } from "../effectComposer.ts";
import type { EffectPass } from "../effectPass.ts";
import { FullScreenPass, inputTexture, passUv } from "../fullScreenPass.ts";
import { VolumetricLights } from "./volumetricLights.ts";
import { brightest, inScattering, lineOfSight, transmittance, volumeSettings } from "./volumetricShader.ts";

const { vec2, vec3, vec4, float, int, mix, max, If, Loop } = tsl;

/** Frames over which light is accumulated while nothing changes. */
const accumulatedFrames = 16;

/** So many clustered lights are sampled one by one. */
const maxSingle = 32;

/** What one view keeps from frame to frame. */
interface Memory {
	toScreen: Matrix4;
	pictures: number;
	/** Something had changed for its last frame. */
	isMoving: boolean;
	/** The settings of its last frame. */
	settings: string;
}

/** Light that is scattered by the scene's fog. */
export class VolumetricLightingPass implements EffectPass<VolumetricLighting> {
	private readonly lights = new VolumetricLights();
	/** Of lights' settings, so far. */
	private lightChanges = 0;
	private readonly memories = new WeakMap<EffectComposer, Memory>();
	private readonly input = inputTexture();
	private readonly scattered = inputTexture();
	private readonly history = inputTexture();
	/** From the world to the previous frame's clip space. */
	private readonly previousProjection = new Matrix4();
	private readonly previousToScreen = tsl.uniform(this.previousProjection, "mat4");
	/** How much of the present frame counts. */
	private readonly news = tsl.uniform(1, "float");
	private readonly intensity = tsl.uniform(1, "float");
	private readonly shown = tsl.uniform(0, "float");
	private readonly look = new FullScreenPass("air", () => tsl.Fn((_inputs, builder) => inScattering(builder))());
	private readonly smooth = new FullScreenPass("smoothAir", () => this.smoothed());
	private readonly mix = new FullScreenPass("mixAir", () => this.mixed());

	constructor(private readonly context: SceneContext) {}

	describe(effect: VolumetricLighting, snapshot: ViewSnapshot): void {
		const before = countChanges();
		this.readLights(effect);
		this.lightChanges += countChanges() - before;
		snapshot.add(this.lightChanges);
	}

	countAccumulated({ configuration }: VolumetricLighting): number {
		return configuration.temporalAccumulation ? accumulatedFrames : 0;
	}

	private readLights(effect: VolumetricLighting): void {
		const { shining, clustered } = this.context.lights;
		const all = new Map<Light, boolean>();
		for (const light of shining) {
			all.set(light, false);
		}
		for (const light of clustered) {
			all.set(light, true);
		}
		this.lights.write(all.keys(), effect.readLights(all), effect.configuration.maxDistance);
		const areFew = clustered.length <= maxSingle;
		volumeSettings.fewClustered.value = areFew ? clustered.length : 0;
		volumeSettings.manyClustered.value = areFew ? 0 : clustered.length;
	}

	draw(effect: VolumetricLighting, composer: EffectComposer): void {
		const { configuration } = effect;
		const { drawnCamera } = composer.view;
		this.lights.show();
		showSettings(configuration);

		const memory = this.memories.get(composer) ?? { toScreen: new Matrix4(), pictures: 0, isMoving: false, settings: "" };
		this.memories.set(composer, memory);
		const scale = Math.min(1, Math.max(0.1, configuration.resolutionScale));
		const [present, former] = [memory.pictures % 2, (memory.pictures + 1) % 2].map((turn) => composer.keep(`air${turn}`, scale));
		const gathers = configuration.temporalAccumulation && configuration.debugMode !== 3;
		volumeSettings.turn.value = gathers ? ((composer.still || memory.pictures) * 0.618034) % 1 : 0;
		this.scattered.value = composer.render(this.look, composer.lend(scale)).texture;
		this.history.value = former!.target.texture;
		this.previousProjection.copy(memory.toScreen);
		// While nothing moves, each frame counts the same. While something does, the newest ones count most, and what was drawn
		// with other settings doesn't count.
		const isMoving = composer.still === 0;
		const settings = [...Object.values(configuration), effect.lightsVersion, this.lightChanges].join();
		const isFresh = !gathers || former!.isNew || settings !== memory.settings || (isMoving && !memory.isMoving);
		const share = isMoving ? Math.min(1, Math.max(0.005, configuration.temporalAccumulationFactor)) : 1 / composer.still;
		this.news.value = isFresh ? 1 : share;
		Object.assign(memory, { isMoving, settings });
		this.scattered.value = composer.render(this.smooth, present!.target).texture;
		memory.toScreen.multiplyMatrices(drawnCamera.projectionMatrix, drawnCamera.matrixWorldInverse);
		memory.pictures++;

		this.intensity.value = Math.max(0, configuration.intensity);
		this.shown.value = configuration.debugMode;
		this.input.value = composer.color;
		composer.paint(this.mix);
	}

	/** Sixteen neighbours have sampled different points: together they cover the whole ray. The history is blended in. */
	private smoothed(): Value {
		const pixel = vec2(1, 1)
			.div(vec2(tsl.textureSize(this.scattered, int(0))))
			.toVar();
		const own = this.scattered.sample(passUv).toVar();
		const total = vec3(0).toVar();
		const weights = float(0).toVar();
		Loop({ start: int(-2), end: int(3), type: "int" }, { start: int(-2), end: int(3), type: "int" }, ({ i, j }) => {
			const step = vec2(float(i), float(j)).toVar();
			const seen = this.scattered.sample(passUv.add(step.mul(pixel))).toVar();
			const rim = (value: Value) => value.abs().greaterThan(1.5).select(0.5, 1);
			const weight = rim(step.x).mul(rim(step.y)).mul(likeness(seen.a, own.a)).toVar();
			total.addAssign(seen.rgb.mul(weight));
			weights.addAssign(weight);
		});
		const present = vec4(total.div(weights), own.a).toVar();
		If(this.news.lessThan(1), () => {
			// Fog has no depth of its own: the middle of the ray stands for it.
			const { start, direction, length } = lineOfSight(passUv);
			const clip = this.previousToScreen.mul(vec4(start.add(direction.mul(length).mul(0.5)), 1)).toVar();
			const at = clipToUv(clip).toVar();
			const isSeen = clip.w.greaterThan(0).and(at.x.greaterThan(0), at.x.lessThan(1), at.y.greaterThan(0), at.y.lessThan(1));
			const before = this.history.sample(at).toVar();
			If(isSeen.and(likeness(before.a, own.a).greaterThan(0.1)), () => {
				present.assign(vec4(mix(before.rgb, present.rgb, this.news), own.a));
			});
		});
		return present;
	}

	private mixed(): Value {
		const behind = this.input.sample(passUv).toVar();
		const { length } = lineOfSight(passUv);
		const depth = length.div(volumeSettings.maxDistance).toVar();
		const size = vec2(tsl.textureSize(this.scattered, int(0))).toVar();
		const corner = passUv.mul(size).sub(0.5).floor().toVar();
		const rest = passUv.mul(size).sub(0.5).sub(corner).toVar();
		const total = vec3(0).toVar();
		const weights = float(0).toVar();
		for (const [x, y] of [
			[0, 0],
			[1, 0],
			[0, 1],
			[1, 1],
		] as const) {
			const seen = this.scattered.sample(corner.add(vec2(x + 0.5, y + 0.5)).div(size)).toVar();
			const nearness = (x ? rest.x : rest.x.oneMinus()).mul(y ? rest.y : rest.y.oneMinus());
			const weight = nearness.add(0.001).mul(likeness(seen.a, depth)).toVar();
			total.addAssign(seen.rgb.mul(weight));
			weights.addAssign(weight);
		}
		const light = total.div(weights).toVar();
		const clear = transmittance(length).toVar();
		const result = behind.rgb.mul(clear).add(light.mul(this.intensity)).toVar();
		If(this.shown.equal(1), () => {
			result.assign(light.mul(this.intensity));
		})
			.ElseIf(this.shown.equal(2), () => {
				result.assign(vec3(clear));
			})
			.ElseIf(this.shown.equal(3), () => {
				// Blue for one light, over green to red for eight and more.
				const amount = light.r.sub(1).div(7).clamp(0, 1).toVar();
				const shade = vec3(amount.mul(2).sub(1), amount.mul(2).sub(1).abs().oneMinus(), amount.mul(-2).add(1)).max(0);
				result.assign(light.r.greaterThan(0.5).select(shade, vec3(0)));
			});
		return vec4(result.clamp(0, brightest), behind.a);
	}

	dispose(): void {
		this.lights.dispose();
		for (const pass of [this.look, this.smooth, this.mix]) {
			pass.dispose();
		}
	}
}

/** 1 where two view rays are as long as each other, almost nothing where one of them ends much earlier. */
function likeness(a: Value, b: Value): Value {
	return max(a.sub(b).abs().div(max(a, b).mul(0.1).add(1e-4)).oneMinus(), 0.001);
}

function showSettings(configuration: VolumetricSettings): void {
	const { ambientColor, ambientIntensity, fogDensity, fogStart, fogEnd, fogMode, debugMode } = configuration;
	volumeSettings.steps.value = Math.min(256, Math.max(1, Math.round(configuration.steps)));
	volumeSettings.fogMode.value = fogMode;
	volumeSettings.density.value = Math.max(0, fogDensity);
	volumeSettings.start.value = fogStart;
	volumeSettings.end.value = fogEnd;
	volumeSettings.maxDistance.value = Math.max(1e-3, configuration.maxDistance);
	const [r = 0, g = 0, b = 0] = ambientColor;
	(volumeSettings.ambient.value as Color).setRGB(r, g, b).multiplyScalar(Math.max(0, ambientIntensity));
	volumeSettings.shadeDistance.value = Math.max(0, configuration.screenSpaceShadowMaxDistance);
	volumeSettings.countsLights.value = debugMode === 3 ? 1 : 0;
}
