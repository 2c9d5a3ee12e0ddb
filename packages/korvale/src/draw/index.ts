// Draws scenes with the WebGL library; the only folder that knows it. `ThreeDrawing` is what the engine talks to,
// `scene/` compares the live objects with what is on the graphics card, `surface/` is the shader of all materials.

import { WebGPURenderer } from "three/webgpu";
import type { Drawing } from "../engine/drawing.ts";
import type { Engine } from "../engine/index.ts";
import { ThreeDrawing } from "./threeDrawing.ts";

export async function createDrawing(engine: Engine): Promise<Drawing> {
	const canvas = engine.getRenderingCanvas();
	if (!canvas) {
		throw new Error("This engine has no canvas to draw on.");
	}
	const renderer = new WebGPURenderer({
		canvas: canvas as HTMLCanvasElement, // off-screen ones work as well
		antialias: engine.options.antialias ?? false,
		forceWebGL: !engine.isWebGPU,
		powerPreference: engine.options.powerPreference === "high-performance" ? "high-performance" : undefined,
	});
	await renderer.init();
	return new ThreeDrawing(engine, renderer);
}
