import type { WebGPURenderer } from "three/webgpu";
import {
	Camera,
	Color3,
	Color4,
	DefaultRenderingPipeline,
	DirectionalLight,
	FreeCamera,
	type Mesh,
	MeshBuilder,
	PBRMaterial,
	Scene,
	SelectionOutlineLayer,
	Vector3,
	Viewport,
} from "../../index.ts";
import { compareImages, openTestEngine, resetGpu, type TestEngine } from "../testEngine.page.ts";

const [width, height] = [64, 48];

let testEngine: TestEngine;

export async function open(): Promise<void> {
	testEngine = (await openTestEngine(false, width, height))!; // WebGL is offered everywhere
}

function openScene() {
	const scene = new Scene(testEngine.engine);
	scene.clearColor = new Color4(0.5, 0.5, 0.5, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -5), scene);
	camera.minZ = 0.1;
	const box = MeshBuilder.CreateBox("box", { size: 1.5 }, scene);
	box.rotation.set(0.3, 0.4, 0);
	const material = new PBRMaterial("red", scene);
	material.unlit = true;
	material.albedoColor = new Color3(0.8, 0.1, 0.1);
	box.material = material;
	return { scene, camera, box };
}

const addPipeline = (scene: Scene, camera: Camera, exposure = 1) => {
	const pipeline = new DefaultRenderingPipeline("DefaultRenderingPipeline", true, scene, [camera]);
	pipeline.imageProcessing!.exposure = exposure;
	return pipeline;
};

const pixelAt = (pixels: Uint8ClampedArray, x: number, y: number) => [...pixels.slice((y * width + x) * 4, (y * width + x) * 4 + 3)];

/** How much a pipeline that does nothing changes the image of all sorts of cameras. */
export async function compareCameras(): Promise<Record<string, number>> {
	const results: Record<string, number> = {};
	const kinds: Record<string, (camera: FreeCamera, box: Mesh, scene: Scene) => void> = {
		usual: () => {},
		"part of the view": (camera) => {
			camera.viewport = new Viewport(0.25, 0.1, 0.5, 0.6);
		},
		flat: (camera) => {
			camera.mode = Camera.ORTHOGRAPHIC_CAMERA;
			[camera.orthoLeft, camera.orthoRight, camera.orthoBottom, camera.orthoTop] = [-2, 2, -1.5, 1.5];
		},
		"even depth": (_, box) => {
			box.material!.useLogarithmicDepth = true;
		},
	};
	for (const [name, prepare] of Object.entries(kinds)) {
		const { scene, camera, box } = openScene();
		prepare(camera, box, scene);
		const before = await testEngine.read(scene);
		addPipeline(scene, camera);
		results[name] = compareImages(before, await testEngine.read(scene));
		scene.dispose();
	}
	return results;
}

/** The darkest channel of a white box under a light brighter than any film bears, with effects that blur it. */
export async function overexpose(): Promise<number> {
	const { scene, camera, box } = openScene();
	const white = new PBRMaterial("white", scene);
	[white.metallic, white.roughness] = [0, 0.4];
	box.material = white;
	box.rotation.set(0, 0, 0);
	new DirectionalLight("sun", new Vector3(0, 0, 1), scene).intensity = 200_000;
	const pipeline = addPipeline(scene, camera);
	pipeline.bloomEnabled = pipeline.depthOfFieldEnabled = pipeline.fxaaEnabled = true;
	const pixels = await testEngine.read(scene);
	scene.dispose();
	return Math.min(...[-4, 0, 4].flatMap((x) => pixelAt(pixels, width / 2 + x, height / 2)));
}

/** Two cameras that alternate, one with effects; then all effects off. Gives the colour of the background each time. */
export async function alternateCameras(): Promise<Record<string, number[]>> {
	const { scene, camera } = openScene();
	const other = new FreeCamera("other", new Vector3(0, 0, -5), scene);
	addPipeline(scene, camera, 0.1);
	const results: Record<string, number[]> = {};
	const read = async (name: string) => {
		results[name] = pixelAt(await testEngine.read(scene), 2, 2);
	};
	await read("dark");
	scene.activeCamera = other;
	await read("other");
	scene.activeCamera = camera;
	await read("dark again");
	scene.postProcessesEnabled = false;
	await read("off");
	scene.dispose();
	return results;
}

/** The outline of a selected box, with a dark image below it. */
export async function drawOutlineOver(): Promise<{ plain: number[]; dark: number[] }> {
	const { scene, camera, box } = openScene();
	const layer = new SelectionOutlineLayer("selectionOutline", scene);
	layer.addSelection(box);
	const brightest = (pixels: Uint8ClampedArray) =>
		Array.from({ length: width }, (_, x) => pixelAt(pixels, x, height / 2)).reduce((strongest, color) =>
			color[1]! - color[2]! > strongest[1]! - strongest[2]! ? color : strongest,
		);
	const plain = brightest(await testEngine.read(scene));
	addPipeline(scene, camera, 0.05);
	const result = { plain, dark: brightest(await testEngine.read(scene)) };
	scene.dispose();
	return result;
}

/** A scene with effects that lies over another one: the colour below it, and its own. */
export async function lieOver(): Promise<{ below: number[]; own: number[] }> {
	const below = new Scene(testEngine.engine);
	below.clearColor = new Color4(0, 0, 1, 1);
	new FreeCamera("below", new Vector3(0, 0, -5), below);
	const { scene, camera } = openScene();
	scene.autoClear = false;
	addPipeline(scene, camera, 1);
	below.onAfterRenderObservable.add(() => scene.render());
	await testEngine.read(below);
	const pixels = await testEngine.read(below);
	const result = { below: pixelAt(pixels, 2, 2), own: pixelAt(pixels, width / 2, height / 2) };
	scene.dispose();
	below.dispose();
	return result;
}

/** Frames drawn in ten without a change, with a still pipeline and with moving grain. */
export async function rest(): Promise<{ still: number; moving: number }> {
	const { scene, camera } = openScene();
	const { engine } = testEngine;
	const pipeline = addPipeline(scene, camera);
	pipeline.grainEnabled = true;
	const count = async (frames = 10, enough = Number.POSITIVE_INFINITY) => {
		const before = engine.renderer!.frameCount;
		for (let frame = 0; frame < frames && engine.renderer!.frameCount - before < enough; frame++) {
			await new Promise(requestAnimationFrame);
		}
		return engine.renderer!.frameCount - before;
	};
	const loop = () => scene.render();
	engine.runRenderLoop(loop);
	// New objects appear when their shaders are built, some frames later.
	for (let frame = 0; frame < 300 && (engine.renderer!.isBehind || (await count()) > 0); frame++) {
		await new Promise(requestAnimationFrame);
	}
	const still = await count();
	pipeline.grain.animated = true;
	// With software rendering, drawing may take several frames.
	const moving = await count(200, 3);
	engine.stopRenderLoop(loop);
	scene.dispose();
	return { still, moving };
}

/** What the GPU holds after two and after thirty rounds of switching cameras and effects. */
export async function workLong(): Promise<{ early: object; late: object }> {
	const { scene, camera } = openScene();
	const other = new FreeCamera("other", new Vector3(0, 0, -6), scene);
	const { renderer } = testEngine.engine.renderer as unknown as { renderer: WebGPURenderer };
	const round = async () => {
		for (const active of [camera, other]) {
			scene.activeCamera = active;
			const pipeline = addPipeline(scene, active);
			pipeline.bloomEnabled = pipeline.depthOfFieldEnabled = pipeline.fxaaEnabled = true;
			await testEngine.read(scene);
			pipeline.dispose();
			await testEngine.read(scene);
		}
	};
	const measure = () => {
		const { geometries, textures, programs } = renderer.info.memory as unknown as Record<string, number>;
		return { geometries, textures, programs };
	};
	await round();
	await round();
	const early = measure();
	for (let index = 0; index < 28; index++) {
		await round();
	}
	const late = measure();
	scene.dispose();
	return { early, late };
}

/** The middle of the background before the GPU lost all that it held, and after it came back. */
export async function readAfterReset(): Promise<{ before: number[]; after: number[] }> {
	const { scene, camera } = openScene();
	const pipeline = addPipeline(scene, camera, 0.3);
	pipeline.fxaaEnabled = pipeline.bloomEnabled = true;
	const read = async () => pixelAt(await testEngine.read(scene), 2, 2);
	const before = await read();
	await resetGpu(testEngine.engine);
	let after = await read();
	for (let tries = 0; tries < 200 && after.join() !== before.join(); tries++) {
		await new Promise((resolve) => setTimeout(resolve, 20));
		after = await read();
	}
	scene.dispose();
	return { before, after };
}
