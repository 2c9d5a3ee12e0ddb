// Something that needs a new shader comes into a scene while frames run.

import {
	type AbstractMesh,
	FreeCamera,
	MeshBuilder,
	MotionBlurPostProcess,
	RawTexture,
	Scene,
	StandardMaterial,
	Vector3,
} from "../../index.ts";
import { openTestStage } from "../testEngine.page.ts";

/** Software rendering offers no parallel shader compilation. So this GPU does as if: it is asked whether it has finished. */
const card = { isBusy: false, isAsked: false };
const isDone = 0x91b1;
const context: { getExtension(name: string): object | null } = WebGL2RenderingContext.prototype;
const { getExtension } = context;
const { getProgramParameter } = WebGL2RenderingContext.prototype;
context.getExtension = function (name) {
	return name === "KHR_parallel_shader_compile" ? { COMPLETION_STATUS_KHR: isDone } : getExtension.call(this, name);
};
WebGL2RenderingContext.prototype.getProgramParameter = function (program, name) {
	card.isAsked ||= name === isDone;
	return name === isDone ? !card.isBusy : getProgramParameter.call(this, program, name);
};

const [width, height] = [64, 32];
const stage = (await openTestStage(false, width, height))!; // WebGL is offered everywhere

/** Lets it glow in the colour of a texture. */
function showPicture(mesh: AbstractMesh, color: readonly [number, number, number]): void {
	const material = mesh.material as StandardMaterial; // as made below
	material.emissiveTexture = new RawTexture(new Uint8Array([...color, 255]), 1, 1, mesh.getScene());
	material.emissiveColor.set(0, 0, 0);
}

/** Keeps the page busy for so many milliseconds. */
function pass(time: number): void {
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
	const scene = new Scene(stage.engine);
	scene.clearColor.set(0, 0, 0, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -5), scene);
	if (withEffect) {
		new MotionBlurPostProcess("blur", scene, camera);
	}
	const places = Array.from({ length: 12 }, (_, index) => (index - 5.5) * 0.65);
	const drawFrame = async () => {
		stage.engine.beginFrame();
		const pixels = await stage.read(scene);
		stage.engine.endFrame();
		return pixels;
	};
	if (isRunning) {
		await drawFrame();
	}
	for (const [index, x] of places.entries()) {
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
	return places.map((x) => (pixels[(row + Math.floor(width / 2 + x * 7.7)) * 4]! > 100 ? 1 : 0)).join("");
}

/**
 * Gives the colours that an old and a new box have had, one after the other. The old one gets a texture as well while
 * the shader for the new one is being built.
 */
export async function bringPicture(withEffect: boolean, isSlow: boolean): Promise<{ former: string[]; come: string[] }> {
	const scene = new Scene(stage.engine);
	scene.clearColor.set(0, 0, 0, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -5), scene);
	if (withEffect) {
		// Shaders then write more than colours.
		new MotionBlurPostProcess("blur", scene, camera);
	}
	const former = addBox(scene, -2);
	await stage.read(scene);
	const seen = { former: [] as string[], come: [] as string[] };
	const drawUntil = async (isEnough: () => boolean) => {
		for (let frame = 0; frame < 300 && !isEnough(); frame++) {
			stage.engine.beginFrame();
			const pixels = await stage.read(scene);
			stage.engine.endFrame();
			for (const [name, x] of [
				["former", width / 4],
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
		Object.defineProperty(former.material, "alpha", {
			get() {
				pass(5);
				return 1;
			},
		});
	}
	Object.assign(card, { isBusy: true, isAsked: false });
	showPicture(addBox(scene, 2), [0, 255, 0]);
	await drawUntil(() => card.isAsked);
	showPicture(former, [0, 0, 255]);
	await drawUntil(() => seen.former.length > 1);
	card.isBusy = false;
	await drawUntil(() => seen.come.length > 1);
	scene.dispose();
	return seen;
}
