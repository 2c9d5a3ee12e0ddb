// Draws the cases of this folder. A new case joins the table of what it is about.

import { GetPropertyByPath, MeshBuilder, PBRMaterial, PointLight, Scene, SetPropertyByPath, Vector3 } from "../../index.ts";
import { openTestEngine, resetGpu, type TestEngine } from "../testEngine.page.ts";
import { imageSize, type Region } from "./case.page.ts";
import { lights } from "./lights.page.ts";
import { lists } from "./lists.page.ts";
import { materials, physicalMaterials } from "./materials.page.ts";
import { meshes } from "./meshes.page.ts";
import { scenes } from "./scenes.page.ts";
import { shadows } from "./shadows.page.ts";
import { addSun, look, red, sphere } from "./things.page.ts";

const { width, height } = imageSize;

const tables = { physicalMaterials, materials, lights, shadows, meshes, scenes };

export type Subject = keyof typeof tables;

export const caseNames = (subject: Subject): string[] => tables[subject].map(({ name }) => name);

const findCase = (name: string) => Object.values(tables).flatMap((cases) => cases.filter((row) => row.name === name))[0]!; // one of `caseNames`

let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	testEngine = opened ?? testEngine;
	return opened !== null;
}

function grab(canvas: HTMLCanvasElement | OffscreenCanvas): Uint8ClampedArray<ArrayBuffer> {
	const context = new OffscreenCanvas(width, height).getContext("2d")!;
	context.drawImage(canvas, 0, 0);
	return context.getImageData(0, 0, width, height).data;
}

/** The GPU loses everything, as when its driver is updated; gives the middle pixel before and after. */
export async function readAfterReset(): Promise<number[][]> {
	const scene = new Scene(testEngine.engine);
	sphere(scene).material = Object.assign(new PBRMaterial("plain", scene), { unlit: true, albedoColor: red });
	const middle = async () => [...(await testEngine.read(scene)).slice(((height / 2) * width + width / 2) * 4, -1).slice(0, 3)];
	const before = await middle();
	await resetGpu(testEngine.engine);
	let after = await middle();
	for (let tries = 0; tries < 200 && after.join() !== before.join(); tries++) {
		await new Promise((resolve) => setTimeout(resolve, 20));
		after = await middle();
	}
	scene.dispose();
	return [before, after];
}

/** A light comes into a scene of several kinds of surfaces while frames run; gives how many frames in a row differ. */
export async function addLightWhileRunning(): Promise<{ steps: number; isComplete: boolean }> {
	const { frames, whole } = await changeSpheres((scene) => void new PointLight("lamp", new Vector3(0, 2, -3), scene));
	const steps = frames.filter((frame, index) => index > 0 && differ(frame, frames[index - 1]!) > 0.01).length;
	return { steps, isComplete: differ(frames.at(-1)!, whole) === 0 && differ(frames[0]!, whole) > 1 };
}

/** How far frames are from the last one when thin fog goes: the first of them, and the worst of all. */
export async function clearFogWhileRunning(): Promise<{ first: number; worst: number }> {
	const { frames, whole } = await changeSpheres(
		(scene) => void (scene.fogMode = Scene.FOGMODE_NONE),
		(scene) => void Object.assign(scene, { fogMode: Scene.FOGMODE_LINEAR, fogEnd: 100 }),
	);
	const distances = frames.map((frame) => differ(frame, whole));
	return { first: distances[0]!, worst: Math.max(...distances) };
}

/** Spheres that need a shader each, in frame after frame; something changes after the second. */
async function changeSpheres(change: (scene: Scene) => void, begin?: (scene: Scene) => void) {
	const { engine, read } = testEngine;
	const scene = new Scene(engine);
	begin?.(scene);
	look(scene, new Vector3(0, 0, -6));
	addSun(scene);
	for (const [index, part] of (["sheen", "clearCoat", "iridescence", "anisotropy"] as const).entries()) {
		const material = new PBRMaterial(part, scene);
		material[part].isEnabled = true;
		const shown = MeshBuilder.CreateSphere(part, { diameter: 1, segments: 8 }, scene);
		shown.position.x = index * 1.2 - 1.8;
		shown.material = material;
	}
	await read(scene);
	const frames: Uint8ClampedArray[] = [];
	for (let frame = 0; frame < 12; frame++) {
		if (frame === 2) {
			change(scene);
		}
		engine.beginFrame();
		frames.push(await read(scene));
		engine.endFrame();
	}
	const whole = await read(scene);
	scene.dispose();
	return { frames, whole };
}

/** Mean difference of the images before and after the change, of 255, and of two without any change. */
export async function tryCase(name: string): Promise<{ changed: number; still: number; min: number; max: number }> {
	const { build, path, to, change, region, max = 255, min = max < 255 ? 0 : 0.5 } = findCase(name);
	const scene = new Scene(testEngine.engine);
	try {
		const target = await build(scene);
		const before = await testEngine.read(scene);
		const again = await testEngine.read(scene);
		change ? change(target as never, scene) : SetPropertyByPath(target, path!, to);
		const after = await testEngine.read(scene);
		return { changed: differ(before, after, region), still: differ(before, again, region), min, max };
	} finally {
		scene.dispose();
	}
}

/** Numbers that say nothing by their size, and those of which 0 has a meaning of its own, such as "none". */
const areNoSizes = /mode|quality|mask|lights|innerAngle|direction|cutOff/i;
const nearlyZero = 1e-5;

/**
 * For cases that change a number: how much the images of 0 and of nearly 0 differ, and how much of a huge number is left after it.
 * Null for all others.
 */
export async function tryExtremes(name: string): Promise<{ jump: number; damage: number } | null> {
	const { build, path, to } = findCase(name);
	if (!path || typeof to !== "number" || areNoSizes.test(path)) {
		return null;
	}
	const scene = new Scene(testEngine.engine);
	try {
		const target = await build(scene);
		const own = GetPropertyByPath(target, path);
		const draw = (value: unknown) => {
			SetPropertyByPath(target, path, value);
			return testEngine.read(scene);
		};
		const before = await draw(own);
		const [none, little] = [await draw(0), await draw(nearlyZero)];
		await draw(1e9);
		return { jump: differ(none, little), damage: differ(before, await draw(own)) };
	} finally {
		scene.dispose();
	}
}

/** Values of lists that look the same, though they mean different things. */
export async function findAlike(): Promise<string[]> {
	const alike: string[] = [];
	for (const { name, build, path, values } of lists) {
		const scene = new Scene(testEngine.engine);
		const target = await build(scene);
		const images: Uint8ClampedArray[] = [];
		for (const value of values) {
			SetPropertyByPath(target, path, value);
			const image = await testEngine.read(scene);
			const same = images.findIndex((other) => differ(other, image) < 0.05);
			if (same >= 0) {
				alike.push(`${name}: ${values[same]} and ${value}`);
			}
			images.push(image);
		}
		scene.dispose();
	}
	return alike;
}

/** Frames without a change after which nothing more will come. */
const quietFrames = 3;

/**
 * Changes the value while frames run, which draw only what has changed. Gives how much the last frame differs from one that
 * is drawn anew; infinite when the changes never end.
 */
export async function changeWhileRunning(name: string): Promise<number> {
	const { build, path, to, change } = findCase(name);
	const { engine } = testEngine;
	const scene = new Scene(engine);
	const renderer = engine.renderer!;
	let shown = new Uint8ClampedArray();
	let [frames, quiet] = [renderer.frameCount, 0];
	const observer = engine.onEndFrameObservable.add(() => {
		quiet++;
		if (renderer.frameCount !== frames) {
			[frames, quiet] = [renderer.frameCount, 0];
			shown = grab(engine.getRenderingCanvas()!);
		} else if (renderer.isBehind) {
			quiet = 0;
		}
	});
	const rest = async () => {
		quiet = 0;
		for (let frame = 0; frame < 300 && quiet < quietFrames; frame++) {
			await new Promise((resolve) => requestAnimationFrame(resolve));
		}
		return quiet >= quietFrames;
	};
	try {
		const target = await build(scene);
		engine.runRenderLoop(() => scene.render());
		const hasRested = await rest();
		change ? change(target as never, scene) : SetPropertyByPath(target, path!, to);
		const restsAgain = await rest();
		engine.stopRenderLoop();
		// Nothing of the previous frames may help with the one to compare with.
		renderer.forgetScene(scene);
		return hasRested && restsAgain ? differ(shown, await testEngine.read(scene)) : Number.POSITIVE_INFINITY;
	} finally {
		engine.stopRenderLoop();
		engine.onEndFrameObservable.remove(observer);
		scene.dispose();
	}
}

function differ(a: Uint8ClampedArray, b: Uint8ClampedArray, [left, top, right, bottom]: Region = [0, 0, width, height]): number {
	let sum = 0;
	for (let y = top; y < bottom; y++) {
		for (let at = (y * width + left) * 4; at < (y * width + right) * 4; at++) {
			sum += Math.abs(a[at]! - b[at]!);
		}
	}
	return sum / ((right - left) * (bottom - top) * 3);
}
