// An engine for tests that compare images. It draws small ones, on WebGL or WebGPU, and hands out their pixels.

import { RenderTarget, type WebGPURenderer } from "three/webgpu";
import { Engine } from "../engine/index.ts";
import type { Scene } from "../scene/index.ts";

export interface TestEngine {
	engine: Engine;
	/** Renders the scene once: RGBA, the top row first. */
	read(scene: Scene): Promise<Uint8ClampedArray>;
}

/** Null where the machine doesn't offer it. */
export async function openTestEngine(webgpu: boolean, width: number, height: number): Promise<TestEngine | null> {
	if (webgpu && !(await Engine.IsWebGPUSupported())) {
		return null;
	}
	const canvas = webgpu ? new OffscreenCanvas(width, height) : document.body.appendChild(document.createElement("canvas"));
	[canvas.width, canvas.height] = [width, height];
	const engine = new Engine(canvas, { webgpu });
	await engine.initialize();
	if (!webgpu) {
		const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true })!;
		const read = async (scene: Scene) => {
			scene.render();
			context.clearRect(0, 0, width, height);
			context.drawImage(canvas, 0, 0);
			return context.getImageData(0, 0, width, height).data;
		};
		return { engine, read };
	}
	const { renderer, target } = drawOffscreen(engine, width, height);
	const read = async (scene: Scene) => {
		scene.render();
		const bytes = await renderer.readRenderTargetPixelsAsync(target, 0, 0, width, height);
		return new Uint8ClampedArray(bytes.buffer as ArrayBuffer, bytes.byteOffset, width * height * 4);
	};
	return { engine, read };
}

/** Browsers without a screen can't show what WebGPU draws on a canvas, and reset the GPU instead. */
export function drawOffscreen(engine: Engine, width: number, height: number): { renderer: WebGPURenderer; target: RenderTarget } {
	const { renderer } = engine.renderer as unknown as { renderer: WebGPURenderer };
	const target = new RenderTarget(width, height);
	renderer.setRenderTarget(target);
	return { renderer, target };
}

/** Takes the WebGL context from an engine, and gives it back. */
export async function resetGpu(engine: Engine): Promise<void> {
	const canvas = engine.getRenderingCanvas()!; // that of a test stage
	const loseContext = canvas.getContext("webgl2")!.getExtension("WEBGL_lose_context")!;
	// It can only come back once everybody has heard of the loss.
	const lost = new Promise((resolve) => canvas.addEventListener("webglcontextlost", () => setTimeout(resolve), { once: true }));
	loseContext.loseContext();
	await lost;
	loseContext.restoreContext();
}

/** From now on, counts what WebGL draws on this page. Set it to 0 before the frame that matters. */
export function countDrawn(): { instances: number } {
	const drawn = { instances: 0 };
	const { drawElementsInstanced, drawElements } = WebGL2RenderingContext.prototype;
	WebGL2RenderingContext.prototype.drawElementsInstanced = function (mode, count, type, offset, instances) {
		drawn.instances += instances;
		drawElementsInstanced.call(this, mode, count, type, offset, instances);
	};
	WebGL2RenderingContext.prototype.drawElements = function (...call) {
		drawn.instances++;
		drawElements.apply(this, call);
	};
	return drawn;
}

/** How much two images differ on average, of 255. */
export function compareImages(a: Uint8ClampedArray, b: Uint8ClampedArray): number {
	return a.reduce((sum, value, index) => sum + Math.abs(value - b[index]!), 0) / a.length;
}
