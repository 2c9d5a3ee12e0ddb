import { Matrix4, type RenderTarget } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import { WarnOnce } from "../../misc/warnOnce.ts";
import type { CameraEffect } from "../../postProcesses/index.ts";
import { drawAside } from "../drawAside.ts";
import type { Picture, PictureStep, Stage } from "../frame/picture.ts";
import type { PictureNumbers } from "../frame/pictureNumbers.ts";
import { usesWebGL } from "../library/inside.ts";
import type { SeenValues } from "../seenValues.ts";
import { tsl } from "../shaderWords.ts";
import { toScreen } from "../surface/finishColor.ts";
import { showLens } from "./depth.ts";
import { describeValues } from "./describeEffect.ts";
import { drawnColor } from "./drawnLight.ts";
import type { EffectDrawing } from "./effectDrawing.ts";
import { effectKinds } from "./effectKinds.ts";
import { EffectView } from "./effectView.ts";
import { inputPicture, Pass } from "./pass.ts";
import { Targets } from "./targets.ts";

/** After so many pictures of other views, what belongs to a view is given up. */
const longestRest = 60;

interface DrawnEffect {
	effect: CameraEffect;
	drawing: EffectDrawing;
}

/** Whether another picture would look different, though everything stands still. `isPassing`: what has moved shows no movement then. */
const hasMore = (effects: readonly DrawnEffect[], { still }: EffectView, isPassing: boolean): boolean =>
	effects.some(
		({ effect, drawing }) => still < (drawing.countGathered?.(effect) ?? 0) || (isPassing && drawing.showsMovement === true && still < 2),
	);

/** Lets the effects of a camera work on the picture of the scene, in the order of the camera's list. */
export class CameraEffects implements PictureStep {
	readonly comesAfter = true;
	private readonly drawings = new Map<string, EffectDrawing>();
	/** The camera's list as it was last, and those of it that are drawn. */
	private listed: readonly CameraEffect[] = [];
	private effects: readonly DrawnEffect[] = [];
	private readonly targets = new Targets();
	private views: { camera: Camera; view: EffectView }[] = [];
	private pictures = 0;
	private isMovementKept = false;
	private readonly projection = new Matrix4();
	private readonly input = inputPicture();
	private readonly toLight = new Pass("toLight", () => drawnColor(this.input));
	private readonly toScreen = new Pass("toScreen", () => tsl.vec4(toScreen(this.input.rgb), this.input.a));
	/** For a scene that lies over another. */
	private readonly overScreen = new Pass("overScreen", () => tsl.vec4(toScreen(this.input.rgb), this.input.a)).overlay();

	constructor(private readonly stage: Stage) {}

	describe(picture: Picture, numbers: PictureNumbers): void {
		const effects = this.getEffects(picture);
		if (effects.length === 0) {
			this.forgetViews(({ camera }) => camera === picture.camera);
			return;
		}
		for (const { effect, drawing } of effects) {
			describeValues(effect, numbers);
			drawing.describe?.(effect, numbers);
		}
		const view = this.open(picture);
		const { digest } = numbers;
		if (view.digest !== digest) {
			view.digest = digest;
			view.still = 0;
		}
		const isMoving = effects.some(({ effect, drawing }) => drawing.isMoving?.(effect, view));
		if (isMoving || hasMore(effects, view, true)) {
			numbers.differ();
		}
	}

	rests({ camera }: Picture, seen: SeenValues): boolean {
		seen.seeList(camera, "postProcesses");
		return camera.postProcesses.length === 0 && this.views.length === 0;
	}

	isGathering(picture: Picture): boolean {
		const effects = this.getEffects(picture);
		if (effects.length === 0) {
			return false;
		}
		return hasMore(effects, this.open(picture), !this.isMovementKept);
	}

	keepMovement(isKept: boolean): void {
		this.isMovementKept = isKept;
		if (!isKept) {
			for (const { view } of this.views) {
				view.remember();
			}
		}
	}

	isNeeded(picture: Picture): boolean {
		return this.getEffects(picture).length > 0;
	}

	source(picture: Picture): RenderTarget {
		const view = this.open(picture);
		this.projection.copy(picture.drawnCamera.projectionMatrix);
		const effects = this.getEffects(picture);
		// On WebGPU effects can't read the depth of several points.
		const points = usesWebGL(this.stage.studio.renderer) ? effects.map(({ effect, drawing }) => drawing.countPoints?.(effect) ?? 1) : [];
		view.wantFacts(
			effects.some(({ drawing }) => drawing.readsFacts),
			Math.max(1, ...points),
		);
		if (!picture.scene.autoClear) {
			// What this scene doesn't clear belongs to others.
			const { renderer } = this.stage.studio;
			drawAside(renderer, view.target, () => renderer.clear());
		}
		for (const { effect, drawing } of effects) {
			drawing.prepare?.(effect, view);
		}
		return view.target;
	}

	draw(picture: Picture): void {
		const { renderer } = this.stage.studio;
		const { drawnCamera } = picture;
		drawnCamera.projectionMatrix.copy(this.projection);
		drawnCamera.projectionMatrixInverse.copy(this.projection).invert();
		const view = this.open(picture);
		const { autoClear } = renderer;
		renderer.autoClear = false;
		const effects = this.getEffects(picture);
		const [first] = effects;
		if (!first!.drawing.takesShades?.(first!.effect)) {
			this.input.value = view.color;
			view.paint(this.toLight);
		}
		showLens(drawnCamera, this.stage.look.hasEvenDepth, view.depth);
		const { autoClear: isAlone } = picture.scene;
		for (let index = 0; index < effects.length; index++) {
			const { effect, drawing } = effects[index]!;
			view.mayShow = isAlone && index === effects.length - 1;
			drawing.draw(effect, view);
		}
		if (!view.isShown) {
			this.input.value = view.color;
			(isAlone ? this.toScreen : this.overScreen).render(renderer);
		}
		renderer.autoClear = autoClear;
		view.end();
		if (!this.isMovementKept) {
			view.remember();
		}
		view.still++;
		view.lastDrawn = ++this.pictures;
		this.targets.endPicture();
		this.forgetViews((other) => this.pictures - other.view.lastDrawn > longestRest);
	}

	/** Asked several times for each picture, so it only looks them up when the camera's list is another one. */
	private getEffects({ scene, camera: { postProcesses } }: Picture): readonly DrawnEffect[] {
		if (!scene.postProcessesEnabled) {
			return [];
		}
		const { listed } = this;
		let isSame = listed.length === postProcesses.length;
		for (let index = 0; isSame && index < listed.length; index++) {
			isSame = listed[index] === postProcesses[index];
		}
		if (!isSame) {
			this.listed = [...postProcesses];
			this.effects = postProcesses.flatMap((effect) => {
				const drawing = this.findDrawing(effect.getClassName());
				return drawing ? [{ effect, drawing }] : [];
			});
		}
		return this.effects;
	}

	private findDrawing(name: string): EffectDrawing | null {
		const kind = effectKinds[name];
		if (kind === undefined) {
			WarnOnce(`Nothing here draws the camera effect "${name}".`);
		}
		let drawing = this.drawings.get(name);
		if (!drawing && kind) {
			drawing = kind(this.stage) as EffectDrawing; // it draws this class
			this.drawings.set(name, drawing);
		}
		return drawing ?? null;
	}

	private open(picture: Picture): EffectView {
		const { camera } = picture;
		const width = Math.max(1, Math.round(picture.width * camera.viewport.width));
		const height = Math.max(1, Math.round(picture.height * camera.viewport.height));
		let entry = this.views.find((other) => other.camera === camera && other.view.width === width && other.view.height === height);
		if (!entry) {
			entry = { camera, view: new EffectView(this.stage.studio.renderer, this.targets, picture, width, height) };
			entry.view.lastDrawn = this.pictures;
			this.views.push(entry);
		}
		entry.view.picture = picture;
		return entry.view;
	}

	private forgetViews(isForgotten: (entry: { camera: Camera; view: EffectView }) => boolean): void {
		if (!this.views.some(isForgotten)) {
			return;
		}
		this.views = this.views.filter((entry) => {
			const isKept = !isForgotten(entry);
			if (!isKept) {
				entry.view.dispose();
			}
			return isKept;
		});
		if (this.views.length === 0) {
			this.targets.dispose();
		}
	}

	dispose(): void {
		this.forgetViews(() => true);
		this.targets.dispose();
		for (const drawing of this.drawings.values()) {
			drawing.dispose();
		}
		this.drawings.clear();
		this.listed = this.effects = [];
		this.toLight.dispose();
		this.toScreen.dispose();
		this.overScreen.dispose();
	}
}
