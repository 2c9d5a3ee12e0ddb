import { type ComputeNode, StorageBufferAttribute } from "three/webgpu";
import { Color4, DefaultRenderingPipeline, Engine, FreeCamera, Scene, Vector3 } from "../index.ts";
import type { RecoveringRenderer } from "./recoveringRenderer.ts";
import { asNode, tsl } from "./tsl.ts";

/** Shows a white scene that an effect darkens, below another one that covers nothing. False where there is no WebGPU. */
export async function showEffect(): Promise<boolean> {
	if (!(await Engine.IsWebGPUSupported())) {
		return false;
	}
	const canvas = document.body.appendChild(document.createElement("canvas"));
	[canvas.width, canvas.height] = [64, 48];
	const engine = new Engine(canvas, { webgpu: true, antialias: true });
	await engine.initialize();
	const [scene, helpers] = [new Scene(engine), new Scene(engine)];
	scene.clearColor = new Color4(1, 1, 1, 1);
	helpers.autoClear = false;
	const [camera] = [scene, helpers].map((owner) => new FreeCamera("camera", Vector3.Zero(), owner));
	const pipeline = new DefaultRenderingPipeline("pipeline", true, scene, [camera!]);
	pipeline.imageProcessing!.exposure = 0.25;
	let frames = 0;
	await new Promise<void>((resolve) =>
		engine.runRenderLoop(() => {
			scene.render();
			helpers.render();
			if (++frames === 5) {
				resolve();
			}
		}),
	);
	return true;
}

/** Shows a black scene on a white page, then frames in which only something is computed, as for particles while a frame is pending. */
export async function compute(): Promise<void> {
	const canvas = document.body.appendChild(document.createElement("canvas"));
	[canvas.width, canvas.height] = [64, 48];
	const engine = new Engine(canvas);
	await engine.initialize();
	const scene = new Scene(engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	new FreeCamera("camera", Vector3.Zero(), scene);
	const numbers = tsl.storage(new StorageBufferAttribute(new Float32Array(256), 4), "vec4", 64);
	const step = tsl.Fn(() => numbers.element(tsl.vertexIndex).addAssign(1));
	const program = asNode<ComputeNode>(step().computeKernel());
	const { renderer } = engine.renderer as RecoveringRenderer;
	for (let frame = 0; frame < 10; frame++) {
		await new Promise(requestAnimationFrame);
		frame < 5 ? scene.render() : renderer!.compute(program, 64);
	}
}
