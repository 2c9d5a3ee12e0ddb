import { Color, type WebGPURenderer } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { Scene } from "../../scene/index.ts";
import { drawWithFacts } from "../facts/sceneFacts.ts";
import { getShownLayers } from "../layers/textureLayers.ts";
import type { Picture, PictureStep, Stage } from "./picture.ts";
import type { PictureNumbers } from "./pictureNumbers.ts";
import { Preparation } from "./preparation.ts";
import { RepeatedScene } from "./repeatedScene.ts";

const clearColor = new Color();

/** What shows where nothing is. */
export function setClearColor(renderer: WebGPURenderer, { clearColor: { r, g, b, a } }: Scene): void {
	renderer.setClearColor(clearColor.setRGB(r, g, b), a);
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

	draw(picture: Picture): void {
		const { scene, stage, camera, drawnCamera } = picture;
		const { renderer } = stage.studio;
		setClearColor(renderer, scene);
		// Whatever was drawn before lies behind: only colours stay.
		renderer.autoClearColor = scene.autoClear && getShownLayers(scene, true).length === 0;
		const things = this.things.get(camera) ?? new RepeatedScene();
		this.things.set(camera, things);
		drawWithFacts(renderer, drawnCamera, () => {
			things.render(picture);
			this.preparation.begin(picture);
		});
	}

	dispose(): void {
		this.preparation.dispose();
	}
}
