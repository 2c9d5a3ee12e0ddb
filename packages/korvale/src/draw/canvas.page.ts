import { Color4, DefaultRenderingPipeline, Engine, FreeCamera, Scene, Vector3 } from "../index.ts";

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
