import type { Camera } from "../../cameras/index.ts";
import type { Scene } from "../../scene/index.ts";
import { drawWithGBuffer } from "../gbuffer/gbuffer.ts";
import { getShownLayers } from "../layers/textureLayers.ts";
import { RepeatedScene } from "../threeInternals/repeatedScene.ts";
import { setClearColor } from "./clearColor.ts";
import type { RenderStep, RenderView, SceneContext } from "./renderView.ts";
import { ShaderCompilation } from "./shaderCompilation.ts";
import type { ViewSnapshot } from "./viewSnapshot.ts";

/** Whatever was drawn before lies behind: only colours stay. */
function clearsColor(scene: Scene): boolean {
	return scene.autoClear && (scene.layers.length === 0 || getShownLayers(scene, true).length === 0);
}

/** Draws all objects of the scene, over whatever this frame already shows unless the scene clears it. */
export class SceneStep implements RenderStep {
	/** One for each camera, since several views may alternate. */
	private readonly repeatedScenes = new WeakMap<Camera, RepeatedScene>();
	private readonly compilation: ShaderCompilation;

	constructor(context: SceneContext) {
		this.compilation = new ShaderCompilation(context);
	}

	describe({ scene: { clearColor, autoClear } }: RenderView, snapshot: ViewSnapshot): void {
		snapshot.addAll([clearColor.r, clearColor.g, clearColor.b, clearColor.a, autoClear ? 1 : 0]);
	}

	isNeeded(): boolean {
		return true;
	}

	/** `frame` is only called when the last draw calls can't be repeated: those know their viewport. */
	draw(view: RenderView, frame?: (camera: Camera) => void): void {
		const { scene, context, drawnCamera } = view;
		const { renderer } = context.shared;
		renderer.autoClearColor = clearsColor(scene);
		drawWithGBuffer(renderer, drawnCamera, () => this.drawScene(view, frame));
	}

	/** Only a part of the frame: the scissor is set, and only what stands there is drawn. */
	drawPart({ scene, context, drawn, drawnCamera }: RenderView): void {
		const { renderer } = context.shared;
		renderer.autoClearColor = clearsColor(scene);
		setClearColor(renderer, scene);
		renderer.render(drawn, drawnCamera);
	}

	private drawScene(view: RenderView, frame?: (camera: Camera) => void): void {
		const { scene, context, camera } = view;
		const repeated = this.repeatedScenes.get(camera) ?? new RepeatedScene();
		const isRepeated = repeated.repeat(view);
		if (isRepeated && context.meshes.groups.coming.length === 0) {
			return;
		}
		this.repeatedScenes.set(camera, repeated);
		frame?.(camera);
		setClearColor(context.shared.renderer, scene);
		if (!isRepeated) {
			repeated.draw(view);
		}
		this.compilation.begin(view);
	}

	dispose(): void {
		this.compilation.dispose();
	}
}
