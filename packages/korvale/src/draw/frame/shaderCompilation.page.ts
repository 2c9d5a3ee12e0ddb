// Something that needs a new shader comes into a scene while frames run.

import {
	type AbstractMesh,
	ClusteredLightContainer,
	DirectionalLight,
	FreeCamera,
	HemisphericLight,
	MeshBuilder,
	MotionBlurPostProcess,
	ParticleSystem,
	PointLight,
	RawTexture,
	Scene,
	ShadowGenerator,
	SpotLight,
	StandardMaterial,
	Vector3,
} from "../../index.ts";
import { openTestEngine } from "../testEngine.page.ts";

/** Software rendering offers no parallel shader compilation. So this GPU does as if: it is asked whether it has finished. */
const gpu = { isBusy: false, isAsked: false };
const isDone = 0x91b1;
const context: { getExtension(name: string): object | null } = WebGL2RenderingContext.prototype;
const { getExtension } = context;
const { getProgramParameter } = WebGL2RenderingContext.prototype;
context.getExtension = function (name) {
	return name === "KHR_parallel_shader_compile" ? { COMPLETION_STATUS_KHR: isDone } : getExtension.call(this, name);
};
WebGL2RenderingContext.prototype.getProgramParameter = function (program, name) {
	gpu.isAsked ||= name === isDone;
	return name === isDone ? !gpu.isBusy : getProgramParameter.call(this, program, name);
};

const [width, height] = [64, 32];
const testEngine = (await openTestEngine(false, width, height))!; // WebGL is offered everywhere

/** Lets it glow in the colour of a texture. */
function setEmissiveTexture(mesh: AbstractMesh, color: readonly [number, number, number]): void {
	const material = mesh.material as StandardMaterial; // as made below
	material.emissiveTexture = new RawTexture(new Uint8Array([...color, 255]), 1, 1, mesh.getScene());
	material.emissiveColor.set(0, 0, 0);
}

/** Keeps the page busy for so many milliseconds. */
function block(time: number): void {
	const start = performance.now();
	while (performance.now() - start < time);
}

function addBox(scene: Scene, x: number): AbstractMesh {
	const box = MeshBuilder.CreateBox(`${x}`, { size: 2 }, scene);
	box.position.x = x;
	const material = new StandardMaterial("glow", scene);
	material.disableLighting = true;
	material.diffuseColor.set(0, 0, 0);
	material.emissiveColor.set(1, 0, 0);
	box.material = material;
	return box;
}

/** Which of many boxes the first running frame shows after the wait for their scene: 1 is there. */
export async function waitForScene(withEffect: boolean, isRunning: boolean): Promise<string> {
	const scene = new Scene(testEngine.engine);
	scene.clearColor.set(0, 0, 0, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -5), scene);
	if (withEffect) {
		new MotionBlurPostProcess("blur", scene, camera);
	}
	const positions = Array.from({ length: 12 }, (_, index) => (index - 5.5) * 0.65);
	const drawFrame = async () => {
		testEngine.engine.beginFrame();
		const pixels = await testEngine.read(scene);
		testEngine.engine.endFrame();
		return pixels;
	};
	if (isRunning) {
		await drawFrame();
	}
	for (const [index, x] of positions.entries()) {
		const box = addBox(scene, x);
		box.scaling.set(0.3, 0.5, 0.1);
		box.material!.zOffset = index; // each is drawn by itself
	}
	let isReady = false;
	const waiting = scene.whenReadyAsync().then(() => {
		isReady = true;
	});
	while (isRunning && !isReady) {
		await drawFrame();
		await new Promise((resolve) => requestAnimationFrame(resolve));
	}
	await waiting;
	const pixels = await drawFrame();
	scene.dispose();
	const row = (height / 2) * width;
	return positions.map((x) => (pixels[(row + Math.floor(width / 2 + x * 7.7)) * 4]! > 100 ? 1 : 0)).join("");
}

/**
 * Gives the colours that an old and a new box have had, one after the other. The old one gets a texture as well while
 * the shader for the new one is being built.
 */
export async function addWhileRunning(withEffect: boolean, isSlow: boolean): Promise<{ previous: string[]; come: string[] }> {
	const scene = new Scene(testEngine.engine);
	scene.clearColor.set(0, 0, 0, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -5), scene);
	if (withEffect) {
		// Shaders then write more than colours.
		new MotionBlurPostProcess("blur", scene, camera);
	}
	const previous = addBox(scene, -2);
	await testEngine.read(scene);
	const seen = { previous: [] as string[], come: [] as string[] };
	const drawUntil = async (isEnough: () => boolean) => {
		for (let frame = 0; frame < 300 && !isEnough(); frame++) {
			testEngine.engine.beginFrame();
			const pixels = await testEngine.read(scene);
			testEngine.engine.endFrame();
			for (const [name, x] of [
				["previous", width / 4],
				["come", (width * 3) / 4],
			] as const) {
				const at = ((height / 2) * width + x) * 4;
				const color = pixels.slice(at, at + 3).join();
				if (seen[name].at(-1) !== color) {
					seen[name].push(color);
				}
			}
			await new Promise((resolve) => requestAnimationFrame(resolve));
		}
	};
	if (isSlow) {
		// Updating the scene takes so long that new shaders are left to the next frame.
		Object.defineProperty(previous.material, "alpha", {
			get() {
				block(5);
				return 1;
			},
		});
	}
	Object.assign(gpu, { isBusy: true, isAsked: false });
	setEmissiveTexture(addBox(scene, 2), [0, 255, 0]);
	await drawUntil(() => gpu.isAsked);
	setEmissiveTexture(previous, [0, 0, 255]);
	await drawUntil(() => seen.previous.length > 1);
	gpu.isBusy = false;
	await drawUntil(() => seen.come.length > 1);
	scene.dispose();
	return seen;
}

/**
 * What scripts of a game switch on and off again, and make anew: how many shaders are built for it, and how bright the wall is in the
 * very next frame.
 */
export async function switchInGame(): Promise<Record<string, { built: number; brightness: number }>> {
	const scene = new Scene(testEngine.engine);
	scene.clearColor.set(0, 0, 0, 1);
	new FreeCamera("camera", new Vector3(0, 0, -5), scene);
	new HemisphericLight("sky", Vector3.Up(), scene).intensity = 0.1;
	const sun = new DirectionalLight("sun", new Vector3(0, 0, 1), scene);
	sun.intensity = 0.1;
	const wall = MeshBuilder.CreateBox("wall", { size: 4 }, scene);
	wall.position.z = 3;
	wall.material = new StandardMaterial("wall", scene);
	wall.receiveShadows = true;
	const torch = new SpotLight("torch", new Vector3(0, 0, -5), Vector3.Forward(), 1, 1, scene);
	for (const light of [sun, torch]) {
		new ShadowGenerator(64, light).addShadowCaster(wall);
	}
	const lamps = new ClusteredLightContainer("lamps", [new PointLight("lamp", new Vector3(0, 0, -3), scene)], scene);
	const makeSparks = () =>
		Object.assign(new ParticleSystem("sparks", 10, scene), {
			minSize: 4,
			maxSize: 4,
			minLifeTime: 0.05,
			maxLifeTime: 0.05,
			emitRate: 1000,
		});
	let sparks = makeSparks();
	for (const object of [torch, lamps]) {
		object.setEnabled(false);
	}
	let built = 0;
	const { linkProgram } = WebGL2RenderingContext.prototype;
	WebGL2RenderingContext.prototype.linkProgram = function (program) {
		built++;
		linkProgram.call(this, program);
	};
	const draw = async () => {
		testEngine.engine.beginFrame();
		const pixels = await testEngine.read(scene);
		testEngine.engine.endFrame();
		await new Promise((resolve) => requestAnimationFrame(resolve));
		return pixels[((height / 2) * width + width / 2) * 4]!;
	};
	await scene.whenReadyAsync();
	for (let frame = 0; frame < 20; frame++) {
		await draw();
	}
	const seen: Record<string, { built: number; brightness: number }> = {};
	const look = async (name: string, change: () => void) => {
		built = 0;
		change();
		await draw();
		seen[name] = { built, brightness: await draw() };
	};
	await look("nothing", () => {});
	await look("torch", () => torch.setEnabled(true));
	await look("no torch", () => torch.setEnabled(false));
	await look("lamps", () => lamps.setEnabled(true));
	await look("no lamps", () => lamps.setEnabled(false));
	await look("sparks", () => sparks.start());
	sparks.dispose();
	await look("no sparks", () => {});
	sparks = makeSparks();
	await look("new sparks", () => sparks.start());
	WebGL2RenderingContext.prototype.linkProgram = linkProgram;
	scene.dispose();
	return seen;
}
