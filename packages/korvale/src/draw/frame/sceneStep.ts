import type { Camera } from "../../cameras/index.ts";
import type { Scene } from "../../scene/index.ts";
import { drawWithFacts } from "../facts/sceneFacts.ts";
import { getShownLayers } from "../layers/textureLayers.ts";
import { RepeatedScene } from "../library/repeatedScene.ts";
import { setClearColor } from "./clearColor.ts";
import type { Picture, PictureStep, Stage } from "./picture.ts";
import type { PictureNumbers } from "./pictureNumbers.ts";
import { Preparation } from "./preparation.ts";

/** Whatever was drawn before lies behind: only colours stay. */
function clearsColor(scene: Scene): boolean {
	return scene.autoClear && (scene.layers.length === 0 || getShownLayers(scene, true).length === 0);
}

/** Draws all things of the scene, over whatever this frame already shows unless the scene clears it. */
export class SceneStep implements PictureStep {
	/** Views that take turns each find theirs. */
	private readonly things = new WeakMap<Camera, RepeatedScene>();
	private readonly preparation: Preparation;

	constructor(stage: Stage) {
		this.preparation = new Preparation(stage);
	}

	describe({ scene: { clearColor, autoClear } }: Picture, numbers: PictureNumbers): void {
		numbers.addAll([clearColor.r, clearColor.g, clearColor.b, clearColor.a, autoClear ? 1 : 0]);
	}

	isNeeded(): boolean {
		return true;
	}

	/** `frame` is only called when the last picture can't be repeated, which knows its place. */
	draw(picture: Picture, frame?: (camera: Camera) => void): void {
		const { scene, stage, drawnCamera } = picture;
		const { renderer } = stage.studio;
		renderer.autoClearColor = clearsColor(scene);
		drawWithFacts(renderer, drawnCamera, () => this.drawThings(picture, frame));
	}

	/** A part of the picture: the renderer keeps to it, and sees only what stands there. */
	drawPart({ scene, stage, drawn, drawnCamera }: Picture): void {
		const { renderer } = stage.studio;
		renderer.autoClearColor = clearsColor(scene);
		setClearColor(renderer, scene);
		renderer.render(drawn, drawnCamera);
	}

	private drawThings(picture: Picture, frame?: (camera: Camera) => void): void {
		const { scene, stage, camera } = picture;
		const things = this.things.get(camera) ?? new RepeatedScene();
		const isRepeated = things.repeat(picture);
		if (isRepeated && stage.meshes.coming.length === 0) {
			return;
		}
		this.things.set(camera, things);
		frame?.(camera);
		setClearColor(stage.studio.renderer, scene);
		if (!isRepeated) {
			things.draw(picture);
		}
		this.preparation.begin(picture);
	}

	dispose(): void {
		this.preparation.dispose();
	}
}
