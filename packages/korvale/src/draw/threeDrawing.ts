import { Color, LinearSRGBColorSpace, NoToneMapping, type WebGPURenderer } from "three/webgpu";
import type { Camera } from "../cameras/index.ts";
import type { Drawing } from "../engine/drawing.ts";
import type { Engine } from "../engine/index.ts";
import type { Scene } from "../scene/index.ts";
import { CameraCopy } from "./cameraCopy.ts";
import { SceneCopy } from "./scene/sceneCopy.ts";
import { ShadowMaps } from "./shadows/shadowMaps.ts";
import { Surroundings } from "./textures/surroundings.ts";
import { TextureCopies } from "./textures/textureCopies.ts";

const clearColor = new Color();

export class ThreeDrawing implements Drawing {
	readonly capabilities = { maxTextureSize: 4096, textureFormats: [] as string[] };
	private readonly engine: Engine;
	private readonly renderer: WebGPURenderer;
	private readonly camera = new CameraCopy();
	private readonly scenes = new Map<Scene, SceneCopy>();
	private readonly textures: TextureCopies;
	private readonly surroundings: Surroundings;
	private width = 1;
	private height = 1;

	constructor(engine: Engine, renderer: WebGPURenderer) {
		this.engine = engine;
		this.renderer = renderer;
		this.textures = new TextureCopies(renderer);
		this.surroundings = new Surroundings(renderer);
		// Surfaces write what the screen shows, straight into the canvas.
		renderer.outputColorSpace = LinearSRGBColorSpace;
		renderer.toneMapping = NoToneMapping;
	}

	get drawCalls(): number {
		return this.renderer.info.render.drawCalls;
	}

	setSize(width: number, height: number): void {
		this.width = width;
		this.height = height;
		this.renderer.setSize(width, height, false);
	}

	render(scene: Scene, camera: Camera): void {
		let copy = this.scenes.get(scene);
		if (!copy) {
			copy = new SceneCopy(scene, this.textures, this.surroundings, new ShadowMaps(this.renderer, this.capabilities.maxTextureSize));
			this.scenes.set(scene, copy);
		}
		this.textures.sweep();
		const drawnCamera = this.camera.update(camera, this.engine.getAspectRatio(camera), this.width, this.height);
		copy.update(camera, drawnCamera);
		const { renderer } = this;
		const { r, g, b, a } = scene.clearColor;
		renderer.setClearColor(clearColor.setRGB(r, g, b), a);
		renderer.autoClearColor = scene.autoClear;
		copy.show();
		renderer.render(copy.drawn, drawnCamera);
	}

	copyTo(target: HTMLCanvasElement): void {
		const context = target.getContext("2d");
		const source = this.engine.getRenderingCanvas();
		if (context && source) {
			context.globalCompositeOperation = "copy";
			context.drawImage(source, 0, 0, target.width, target.height);
		}
	}

	forgetScene(scene: Scene): void {
		this.scenes.get(scene)?.dispose();
		this.scenes.delete(scene);
	}

	wipeCaches(): void {
		for (const copy of this.scenes.values()) {
			copy.dispose();
		}
		this.scenes.clear();
	}

	dispose(): void {
		this.wipeCaches();
		this.surroundings.dispose();
		this.textures.dispose();
		this.renderer.dispose();
	}
}
