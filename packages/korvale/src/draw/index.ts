// Draws scenes with three.js, and is the only folder that uses it. `frame/` defines how a view is rendered: the kinds of objects
// that can be drawn, and the render steps from shadow maps to the selection's outline. To add one of either, begin there.
// `scene/` compares live meshes with what is on the GPU, `surface/` has the shader for all materials, and `lights/` and
// `shadows/` their lighting. `ThreeRenderer` does this for one engine, and `RecoveringRenderer` starts it again after the GPU has
// lost everything.

import { WebGPURenderer } from "three/webgpu";
import type { Engine } from "../engine/index.ts";
import type { Renderer } from "../engine/renderer.ts";
import { closeContext, openContext } from "./graphicsContext.ts";
import { RecoveringRenderer } from "./recoveringRenderer.ts";
import { ThreeRenderer } from "./threeRenderer.ts";

export async function createRenderer(engine: Engine): Promise<Renderer> {
	const renderer = new RecoveringRenderer((onLost) => open(engine, onLost));
	await renderer.start();
	return renderer;
}

async function open(engine: Engine, onLost: () => void): Promise<ThreeRenderer> {
	const canvas = engine.ownCanvas;
	if (!canvas) {
		throw new Error("This engine has no canvas to draw on.");
	}
	const { options } = engine;
	const antialias = options.antialias ?? false;
	const powerPreference = options.powerPreference ?? "default";
	const failIfMajorPerformanceCaveat = options.failIfMajorPerformanceCaveat ?? false;
	const context = engine.isWebGPU ? null : await openContext(canvas, engine, { antialias, powerPreference, failIfMajorPerformanceCaveat });
	const renderer = new WebGPURenderer({
		canvas,
		antialias,
		forceWebGL: context !== null,
		context: context ?? undefined,
		powerPreference: powerPreference === "default" ? undefined : powerPreference,
	});
	await renderer.init();
	renderer.onDeviceLost = onLost;
	return new ThreeRenderer(engine, renderer, context, () => {
		if (context) {
			closeContext(canvas, engine, context);
		}
	});
}
