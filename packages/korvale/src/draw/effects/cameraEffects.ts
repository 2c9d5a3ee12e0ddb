/*
 * Takes the image that a scene draws for a camera and runs the camera's effects over it in list
 * order. For a drawn view, `source` hands out the target that the scene renders into, and `draw`
 * then applies the passes and puts the result on screen; `draw` relies on the projection saved by
 * `source` and on a non-empty list. A composer per camera and size holds the state that lasts
 * between frames, while passes and the target pool are shared by the views. `describe` and
 * `isAccumulating` use a composer's `still` count to tell whether further frames are worth
 * drawing.
 */
import { Matrix4, type RenderTarget } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import { WarnOnce } from "../../misc/warnOnce.ts";
import type { CameraEffect } from "../../postProcesses/index.ts";
import { drawToTarget } from "../drawToTarget.ts";
import type { RenderStep, RenderView, SceneContext } from "../frame/renderView.ts";
import type { ViewSnapshot } from "../frame/viewSnapshot.ts";
import type { SeenValues } from "../seenValues.ts";
import { linearToSrgb } from "../surface/finishColor.ts";
import { usesWebGL } from "../threeInternals/internals.ts";
import { tsl } from "../tsl.ts";
import { setDepthCamera } from "./depth.ts";
import { describeValues } from "./describeEffect.ts";
import { EffectComposer } from "./effectComposer.ts";
import { effectKinds } from "./effectKinds.ts";
import type { EffectPass } from "./effectPass.ts";
import { FullScreenPass, inputTexture } from "./fullScreenPass.ts";
import { RenderTargetPool } from "./renderTargetPool.ts";
import { linearColor } from "./srgbToLinear.ts";

/** After this many frames of other views, the data of a view is freed. */
const maxIdleFrames = 60;

interface DrawnEffect {
	effect: CameraEffect;
	pass: EffectPass;
}

interface DrawnView {
	camera: Camera;
	/** Those of the camera when its frames began to build on each other. */
	cuts: number;
	composer: EffectComposer;
}

/**
 * Whether another frame would look different, though nothing moves. `isPassing`: the last frame showed velocities, which must
 * disappear now.
 */
const hasMore = (effects: readonly DrawnEffect[], { still }: EffectComposer, isPassing: boolean): boolean =>
	effects.some(
		({ effect, pass }) => still < (pass.countAccumulated?.(effect) ?? 0) || (isPassing && pass.usesVelocity === true && still < 2),
	);

/** Lets the effects of a camera process the image of the scene, in the order of the camera's list. */
export class CameraEffects implements RenderStep {
	readonly comesAfter = true;
	/**
	 * By class name of the effect, made on first use and kept until `dispose`, so cameras with the
	 * same kind of effect share one pass.
	 */
	private readonly passes = new Map<string, EffectPass>();
	/** The camera's list of effects as last seen, and those of them that are drawn. */
	private listed: readonly CameraEffect[] = [];
	private effects: readonly DrawnEffect[] = [];
	private readonly targets = new RenderTargetPool();
	private views: DrawnView[] = [];
	private frameCount = 0;
	/**
	 * While true, `draw` leaves out `composer.remember()`; `holdVelocity(false)` makes up for it
	 * in all views.
	 */
	private isVelocityHeld = false;
	private readonly projection = new Matrix4();
	/**
	 * Shared by the three passes below: set its value to the composer's colour before running one
	 * of them.
	 */
	private readonly input = inputTexture();
	private readonly toLinear = new FullScreenPass("toLinear", () => linearColor(this.input));
	private readonly toSrgb = new FullScreenPass("toSrgb", () => tsl.vec4(linearToSrgb(this.input.rgb), this.input.a));
	/** For a scene that is drawn on top of another. */
	private readonly blendOver = new FullScreenPass("blendOver", () => tsl.vec4(linearToSrgb(this.input.rgb), this.input.a)).overlay();

	constructor(private readonly context: SceneContext) {}

	describe(view: RenderView, snapshot: ViewSnapshot): void {
		const effects = this.getEffects(view);
		if (effects.length === 0) {
			this.forgetViews(({ camera }) => camera === view.camera);
			return;
		}
		for (const { effect, pass } of effects) {
			describeValues(effect, snapshot);
			pass.describe?.(effect, snapshot);
		}
		const composer = this.open(view);
		const { digest } = snapshot;
		// A new digest restarts the count of unchanged frames. If a pass accumulates 8 frames,
		// `still` values 0 to 7 ask for another one and 8 ends it.
		if (composer.digest !== digest) {
			composer.digest = digest;
			composer.still = 0;
		}
		const isMoving = effects.some(({ effect, pass }) => pass.isMoving?.(effect, composer));
		if (isMoving || hasMore(effects, composer, true)) {
			snapshot.markChanged();
		}
	}

	/**
	 * Views of other cameras count too: even with an empty list this isn't idle until the last
	 * composer has been freed.
	 */
	isIdle({ camera }: RenderView, seen: SeenValues): boolean {
		seen.seeList(camera, "postProcesses");
		return camera.postProcesses.length === 0 && this.views.length === 0;
	}

	isAccumulating(view: RenderView): boolean {
		const effects = this.getEffects(view);
		if (effects.length === 0) {
			return false;
		}
		// While velocities are held, they alone don't ask for another frame; passes that
		// accumulate still do.
		return hasMore(effects, this.open(view), !this.isVelocityHeld);
	}

	holdVelocity(isKept: boolean): void {
		this.isVelocityHeld = isKept;
		if (!isKept) {
			for (const { composer } of this.views) {
				composer.remember();
			}
		}
	}

	isNeeded(view: RenderView): boolean {
		return this.getEffects(view).length > 0;
	}

	source(view: RenderView): RenderTarget {
		const composer = this.open(view);
		// Saved before `prepare` runs, so a change to the projection between here and `draw`
		// affects the scene's image but not the effects.
		this.projection.copy(view.drawnCamera.projectionMatrix);
		const effects = this.getEffects(view);
		// On WebGPU effects can't read multisampled depth.
		const sampleCounts = usesWebGL(this.context.shared.renderer) ? effects.map(({ effect, pass }) => pass.countSamples?.(effect) ?? 1) : [];
		// The highest wish wins: on WebGL, passes that want 4 samples and none in particular give
		// max(1, 4, 1) = 4. On WebGPU the list is empty and 1 remains.
		composer.requireGBuffer(
			effects.some(({ pass }) => pass.readsGBuffer),
			Math.max(1, ...sampleCounts),
		);
		if (!view.scene.autoClear) {
			// What this scene doesn't clear belongs to other scenes.
			const { renderer } = this.context.shared;
			// The scene won't clear this target itself, so earlier contents would show through.
			drawToTarget(renderer, composer.target, () => renderer.clear());
		}
		for (const { effect, pass } of effects) {
			pass.prepare?.(effect, composer);
		}
		return composer.target;
	}

	draw(view: RenderView): void {
		const { renderer } = this.context.shared;
		const { drawnCamera } = view;
		drawnCamera.projectionMatrix.copy(this.projection);
		drawnCamera.projectionMatrixInverse.copy(this.projection).invert();
		const composer = this.open(view);
		const { autoClear } = renderer;
		// Otherwise the renderer could clear before each full-screen draw, which would wipe the
		// scenes below when blending over them.
		renderer.autoClear = false;
		const effects = this.getEffects(view);
		const [first] = effects;
		// Only the first pass is asked, as it alone gets the scene's image directly. Unless it
		// accepts sRGB, the image is made linear once, ahead of the whole list.
		if (!first!.pass.acceptsSrgb?.(first!.effect)) {
			this.input.value = composer.color;
			composer.apply(this.toLinear);
		}
		setDepthCamera(drawnCamera, this.context.look.hasLogarithmicDepth, composer.depth);
		const { autoClear: isAlone } = view.scene;
		for (let index = 0; index < effects.length; index++) {
			const { effect, pass } = effects[index]!;
			// Only the last effect may write to the screen itself: of three, the one at index 2. A
			// scene on top of others never allows it, because its result has to be blended by
			// `blendOver`.
			composer.mayShow = isAlone && index === effects.length - 1;
			pass.draw(effect, composer);
		}
		// The last pass didn't or couldn't show its result, so the composer's colour still has to
		// be converted and put on screen.
		if (!composer.isShown) {
			this.input.value = composer.color;
			(isAlone ? this.toSrgb : this.blendOver).render(renderer);
		}
		renderer.autoClear = autoClear;
		composer.end();
		if (!this.isVelocityHeld) {
			composer.remember();
		}
		composer.still++;
		composer.lastDrawn = ++this.frameCount;
		this.targets.endFrame();
		// `frameCount` rises with each view drawn, not with each screen refresh. With two views
		// per refresh, a third one that is no longer drawn goes at the 61st draw after its last,
		// about 30 refreshes later.
		this.forgetViews((other) => this.frameCount - other.composer.lastDrawn > maxIdleFrames);
	}

	/** Called several times in each frame, so effects are only looked up when the camera's list has changed. */
	private getEffects({ scene, camera: { postProcesses } }: RenderView): readonly DrawnEffect[] {
		if (!scene.postProcessesEnabled) {
			return [];
		}
		// One cache serves all cameras. Cameras with different lists replace it in turn, which
		// rebuilds the pairs but reuses the passes.
		const { listed } = this;
		let isSame = listed.length === postProcesses.length;
		for (let index = 0; isSame && index < listed.length; index++) {
			isSame = listed[index] === postProcesses[index];
		}
		if (!isSame) {
			// A copy, because comparing with the same array would miss changes made in place.
			this.listed = [...postProcesses];
			this.effects = postProcesses.flatMap((effect) => {
				// Effects without a pass drop out here, so a list of nothing but those counts as
				// empty.
				const pass = this.findPass(effect.getClassName());
				return pass ? [{ effect, pass }] : [];
			});
		}
		return this.effects;
	}

	private findPass(name: string): EffectPass | null {
		const kind = effectKinds[name];
		if (kind === undefined) {
			WarnOnce(`Nothing here draws the camera effect "${name}".`);
		}
		let pass = this.passes.get(name);
		if (!pass && kind) {
			pass = kind(this.context) as EffectPass; // it draws this class
			this.passes.set(name, pass);
		}
		return pass ?? null;
	}

	private open(view: RenderView): EffectComposer {
		const { camera } = view;
		// Half of a view 800 wide gives 400; a viewport of no size still gives 1, so that targets
		// have at least one pixel.
		const width = Math.max(1, Math.round(view.width * camera.viewport.width));
		const height = Math.max(1, Math.round(view.height * camera.viewport.height));
		// After a cut, earlier frames no longer match what the camera sees, so composers from
		// before it are dropped in all sizes.
		this.forgetViews((other) => other.camera === camera && other.cuts !== camera._cuts);
		let entry = this.views.find((other) => other.camera === camera && other.composer.width === width && other.composer.height === height);
		if (!entry) {
			entry = { camera, cuts: camera._cuts, composer: new EffectComposer(this.context.shared.renderer, this.targets, view, width, height) };
			// Idle time counts from now, even if the composer isn't drawn at once.
			entry.composer.lastDrawn = this.frameCount;
			this.views.push(entry);
		}
		entry.composer.view = view;
		return entry.composer;
	}

	private forgetViews(isForgotten: (entry: DrawnView) => boolean): void {
		if (!this.views.some(isForgotten)) {
			return;
		}
		this.views = this.views.filter((entry) => {
			const isKept = !isForgotten(entry);
			if (!isKept) {
				entry.composer.dispose();
			}
			return isKept;
		});
		// The pool serves all composers, so it can only be emptied once the last of them is gone.
		if (this.views.length === 0) {
			this.targets.dispose();
		}
	}

	dispose(): void {
		this.forgetViews(() => true);
		// Needed besides `forgetViews`, which returns early when there are no views.
		this.targets.dispose();
		for (const pass of this.passes.values()) {
			pass.dispose();
		}
		this.passes.clear();
		// The cached pairs refer to the passes just disposed; a later lookup must not find them.
		this.listed = this.effects = [];
		this.toLinear.dispose();
		this.toSrgb.dispose();
		this.blendOver.dispose();
	}
}
