import { Color } from "three/webgpu";
import type { Picture, PictureStep } from "./picture.ts";

const clearColor = new Color();

/** Draws all things of the scene, over whatever this frame already shows unless the scene clears it. */
export class SceneStep implements PictureStep {
	isNeeded(): boolean {
		return true;
	}

	draw({ stage, scene, drawn, drawnCamera }: Picture): void {
		const { renderer } = stage.studio;
		const { r, g, b, a } = scene.clearColor;
		renderer.setClearColor(clearColor.setRGB(r, g, b), a);
		// Whatever was drawn before lies behind: only colours stay.
		renderer.autoClearColor = scene.autoClear;
		renderer.render(drawn, drawnCamera);
	}

	dispose(): void {}
}
