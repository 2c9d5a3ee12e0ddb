/*
 * Adds light scattered in fog to the picture of a view, in three full-screen draws: light along
 * the view rays is gathered, often at reduced resolution, then smoothed and blended with the
 * previous frame's result, then laid over the picture. `describe` has to come before `draw`, since
 * it writes the lights that `draw` binds and counts the changes that `draw` checks. Each view has
 * its own history: two targets that swap roles from frame to frame, and the matrix with which the
 * last frame was drawn.
 */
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
import { inScattering, maxLight, transmittance, viewRay, volumeSettings } from "./volumetricShader.ts";

const { vec2, vec3, vec4, float, int, mix, max, If, Loop } = tsl;

/** Frames over which light is accumulated while nothing changes. */
const accumulatedFrames = 16;

/** So many clustered lights are sampled one by one. */
const maxSingle = 32;

/** What one view keeps from frame to frame. */
interface History {
	viewProjection: Matrix4;
	/**
	 * Its parity tells which of the two kept targets is written next, so it rises only at the end
	 * of a draw.
	 */
	frameCount: number;
	/** Something had changed for its last frame. */
	isMoving: boolean;
	/** The settings of its last frame. */
	settings: string;
}

/** Light that is scattered by the scene's fog. */
export class VolumetricLightingPass implements EffectPass<VolumetricLighting> {
	private readonly lights = new VolumetricLights();
	/** Number of changes of light settings seen so far. */
	private lightChanges = 0;
	private readonly histories = new WeakMap<EffectComposer, History>();
	private readonly input = inputTexture();
	/**
	 * Holds the raw light while `smooth` runs and the smoothed light while `mix` runs; `draw`
	 * exchanges it in between.
	 */
	private readonly scattered = inputTexture();
	private readonly history = inputTexture();
	/** From the world to the previous frame's clip space. */
	private readonly previousProjection = new Matrix4();
	private readonly previousViewProjection = tsl.uniform(this.previousProjection, "mat4");
	/** How much of the present frame counts; the rest is history. */
	private readonly blendFactor = tsl.uniform(1, "float");
	private readonly intensity = tsl.uniform(1, "float");
	private readonly debugMode = tsl.uniform(0, "float");
	private readonly scatter = new FullScreenPass("volumetricLight", () => tsl.Fn((_inputs, builder) => inScattering(builder))());
	private readonly smooth = new FullScreenPass("smoothVolumetricLight", () => this.smoothed());
	private readonly mix = new FullScreenPass("mixVolumetricLight", () => this.mixed());

	constructor(private readonly context: SceneContext) {}

	describe(effect: VolumetricLighting, snapshot: ViewSnapshot): void {
		const before = countChanges();
		this.readLights(effect);
		// A running total instead of a flag: it also enters the settings string in `draw`, where
		// any new value discards the history.
		this.lightChanges += countChanges() - before;
		snapshot.add(this.lightChanges);
	}

	countAccumulated({ configuration }: VolumetricLighting): number {
		return configuration.temporalAccumulation ? accumulatedFrames : 0;
	}

	private readLights(effect: VolumetricLighting): void {
		const { active, clustered } = this.context.lights;
		// A light in both lists keeps its place among the active ones, but ends up marked as
		// clustered.
		const all = new Map<Light, boolean>();
		for (const light of active) {
			all.set(light, false);
		}
		for (const light of clustered) {
			all.set(light, true);
		}
		this.lights.write(all.keys(), effect.readLights(all), effect.configuration.maxDistance);
		// At most one of the two counts is above zero: 32 lights give 32 and 0, 33 give 0 and 33.
		const areFew = clustered.length <= maxSingle;
		volumeSettings.fewClustered.value = areFew ? clustered.length : 0;
		volumeSettings.manyClustered.value = areFew ? 0 : clustered.length;
	}

	draw(effect: VolumetricLighting, composer: EffectComposer): void {
		const { configuration } = effect;
		const { drawnCamera } = composer.view;
		this.lights.bind();
		applySettings(configuration);

		const history = this.histories.get(composer) ?? { viewProjection: new Matrix4(), frameCount: 0, isMoving: false, settings: "" };
		this.histories.set(composer, history);
		const scale = Math.min(1, Math.max(0.1, configuration.resolutionScale));
		// In frame 5 target 1 is written and target 0 is read, which frame 4 has written.
		const [present, previous] = [history.frameCount % 2, (history.frameCount + 1) % 2].map((frame) =>
			composer.keep(`volumetricLight${frame}`, scale),
		);
		// Debug mode 3 shows numbers of lights, which must not be averaged with those of earlier
		// frames.
		const accumulates = configuration.temporalAccumulation && configuration.debugMode !== 3;
		// Shifts the samples differently in each frame, so that accumulation fills the gaps
		// between them. Still frames 1, 2 and 3 get about 0.618, 0.236 and 0.854. While something
		// moves, `still` is 0 and the frame count takes over.
		volumeSettings.jitter.value = accumulates ? ((composer.still || history.frameCount) * 0.618034) % 1 : 0;
		this.scattered.value = composer.render(this.scatter, composer.lend(scale)).texture;
		this.history.value = previous!.target.texture;
		// Has to be copied before the present frame's matrix replaces it below.
		this.previousProjection.copy(history.viewProjection);
		// While nothing moves, each frame counts the same. While something does, the newest ones count most, and what was drawn
		// with other settings doesn't count.
		const isMoving = composer.still === 0;
		const settings = [...Object.values(configuration), effect.lightsVersion, this.lightChanges].join();
		const isFresh = !accumulates || previous!.isNew || settings !== history.settings || (isMoving && !history.isMoving);
		// The fourth still frame counts a quarter, and the mean of the three before it the rest,
		// so all four weigh the same. The first one counts fully, which drops what was blended
		// during movement.
		const share = isMoving ? Math.min(1, Math.max(0.005, configuration.temporalAccumulationFactor)) : 1 / composer.still;
		this.blendFactor.value = isFresh ? 1 : share;
		Object.assign(history, { isMoving, settings });
		// The raw light is still bound during this draw; only its result replaces it, for `mix`.
		// The same target is the history of the next frame.
		this.scattered.value = composer.render(this.smooth, present!.target).texture;
		history.viewProjection.multiplyMatrices(drawnCamera.projectionMatrix, drawnCamera.matrixWorldInverse);
		history.frameCount++;

		this.intensity.value = Math.max(0, configuration.intensity);
		this.debugMode.value = configuration.debugMode;
		this.input.value = composer.color;
		composer.apply(this.mix);
	}

	/**
	 * A 4×4 box filter: 5×5 samples, with half the weight at the edges. Sixteen neighbours have sampled different points, which
	 * together cover the whole ray. The history is blended in.
	 */
	private smoothed(): Value {
		const pixel = vec2(1, 1)
			.div(vec2(tsl.textureSize(this.scattered, int(0))))
			.toVar();
		const own = this.scattered.sample(passUv).toVar();
		const total = vec3(0).toVar();
		const weights = float(0).toVar();
		Loop({ start: int(-2), end: int(3), type: "int" }, { start: int(-2), end: int(3), type: "int" }, ({ i, j }) => {
			const step = vec2(float(i), float(j)).toVar();
			const neighbour = this.scattered.sample(passUv.add(step.mul(pixel))).toVar();
			const rim = (value: Value) => value.abs().greaterThan(1.5).select(0.5, 1);
			const weight = rim(step.x).mul(rim(step.y)).mul(depthWeight(neighbour.a, own.a)).toVar();
			total.addAssign(neighbour.rgb.mul(weight));
			weights.addAssign(weight);
		});
		// The middle sample always agrees with its own depth, so the weights can't add up to zero.
		// Depth stays unfiltered, because `mixed` and the next frame compare with it.
		const present = vec4(total.div(weights), own.a).toVar();
		If(this.blendFactor.lessThan(1), () => {
			// Fog has no depth of its own: the middle of the ray stands for it.
			const { start, direction, length } = viewRay(passUv);
			const clip = this.previousViewProjection.mul(vec4(start.add(direction.mul(length).mul(0.5)), 1)).toVar();
			const at = clipToUv(clip).toVar();
			// Points behind the previous camera have a negative w, and dividing by it could put
			// them into the frame by mistake.
			const isSeen = clip.w.greaterThan(0).and(at.x.greaterThan(0), at.x.lessThan(1), at.y.greaterThan(0), at.y.lessThan(1));
			const before = this.history.sample(at).toVar();
			// Where the previous frame saw something at another depth, the pixel starts again from
			// the present light alone.
			If(isSeen.and(depthWeight(before.a, own.a).greaterThan(0.1)), () => {
				present.assign(vec4(mix(before.rgb, present.rgb, this.blendFactor), own.a));
			});
		});
		return present;
	}

	private mixed(): Value {
		const behind = this.input.sample(passUv).toVar();
		const { length } = viewRay(passUv);
		const depth = length.div(volumeSettings.maxDistance).toVar();
		const size = vec2(tsl.textureSize(this.scattered, int(0))).toVar();
		// Finds the four texels around this pixel. At a width of 100, the middle of the screen
		// lies at 49.5: the corner is 49 and the rest 0.5, so texels 49 and 50 count alike.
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
			const neighbour = this.scattered.sample(corner.add(vec2(x + 0.5, y + 0.5)).div(size)).toVar();
			const nearness = (x ? rest.x : rest.x.oneMinus()).mul(y ? rest.y : rest.y.oneMinus());
			// The small addition lets a texel of the right depth win even if its nearness is 0, as
			// when the others belong to an object in front.
			const weight = nearness.add(0.001).mul(depthWeight(neighbour.a, depth)).toVar();
			total.addAssign(neighbour.rgb.mul(weight));
			weights.addAssign(weight);
		}
		const light = total.div(weights).toVar();
		const clear = transmittance(length).toVar();
		// Intensity scales only the scattered light; how much the fog dims what is behind it stays
		// the same.
		const result = behind.rgb.mul(clear).add(light.mul(this.intensity)).toVar();
		If(this.debugMode.equal(1), () => {
			result.assign(light.mul(this.intensity));
		})
			.ElseIf(this.debugMode.equal(2), () => {
				result.assign(vec3(clear));
			})
			.ElseIf(this.debugMode.equal(3), () => {
				// Blue for one light, over green to red for eight and more.
				const amount = light.r.sub(1).div(7).clamp(0, 1).toVar();
				const debugColor = vec3(amount.mul(2).sub(1), amount.mul(2).sub(1).abs().oneMinus(), amount.mul(-2).add(1)).max(0);
				// Without this test, pixels that no light reaches would turn blue too, since the
				// amount is clamped to 0.
				result.assign(light.r.greaterThan(0.5).select(debugColor, vec3(0)));
			});
		return vec4(result.clamp(0, maxLight), behind.a);
	}

	dispose(): void {
		this.lights.dispose();
		for (const pass of [this.scatter, this.smooth, this.mix]) {
			pass.dispose();
		}
	}
}

/** 1 where two view rays are as long as each other, almost nothing where one of them ends much earlier. */
function depthWeight(a: Value, b: Value): Value {
	// The tolerance is a tenth of the longer ray: 0.5 and 0.48 differ by 0.02 of 0.0501, which
	// gives about 0.6, while 0.5 and 0.4 get the least, 0.001. That least value keeps sums of
	// weights above zero, and 1e-4 avoids dividing by zero for two rays without length.
	return max(a.sub(b).abs().div(max(a, b).mul(0.1).add(1e-4)).oneMinus(), 0.001);
}

/**
 * Brings the settings into ranges the shaders can work with. It runs in every draw, because
 * `volumeSettings` belongs to the module, and another pass may have left its own values there.
 */
function applySettings(configuration: VolumetricSettings): void {
	const { ambientColor, ambientIntensity, fogDensity, fogStart, fogEnd, fogMode, debugMode } = configuration;
	volumeSettings.steps.value = Math.min(256, Math.max(1, Math.round(configuration.steps)));
	volumeSettings.fogMode.value = fogMode;
	volumeSettings.density.value = Math.max(0, fogDensity);
	volumeSettings.start.value = fogStart;
	volumeSettings.end.value = fogEnd;
	// `mixed` divides by this, so it must stay above zero.
	volumeSettings.maxDistance.value = Math.max(1e-3, configuration.maxDistance);
	const [r = 0, g = 0, b = 0] = ambientColor;
	(volumeSettings.ambient.value as Color).setRGB(r, g, b).multiplyScalar(Math.max(0, ambientIntensity));
	volumeSettings.shadowDistance.value = Math.max(0, configuration.screenSpaceShadowMaxDistance);
	volumeSettings.countsLights.value = debugMode === 3 ? 1 : 0;
}
