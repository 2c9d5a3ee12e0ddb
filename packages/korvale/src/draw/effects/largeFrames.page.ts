// The same view in two sizes: what effects do must be as large in both.

import { DefaultRenderingPipeline, FreeCamera, MeshBuilder, PBRMaterial, RawTexture, Scene, Vector3 } from "../../index.ts";
import { compareImages, openTestEngine, type TestEngine } from "../testEngine.page.ts";

/** A narrow part of a frame in Full HD, and of one in 4K. WebGL is offered everywhere. */
const [width, height] = [8, 1080];
const small = (await openTestEngine(false, width, height))!;
const large = (await openTestEngine(false, width * 2, height * 2))!;

/** A striped wall, with or without colour fringes. */
async function draw({ engine, read }: TestEngine, hasFringes: boolean): Promise<Uint8ClampedArray> {
	const scene = new Scene(engine);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -10), scene);
	const wall = MeshBuilder.CreatePlane("wall", { size: 20 }, scene);
	const stripes = new Uint8Array(Array.from({ length: 64 }, (_, line) => [...Array(3).fill(line % 2 ? 170 : 80), 255]).flat());
	wall.material = Object.assign(new PBRMaterial("stripes", scene), { unlit: true, albedoTexture: new RawTexture(stripes, 1, 64, scene) });
	const pipeline = new DefaultRenderingPipeline("pipeline", true, scene, [camera]);
	pipeline.chromaticAberrationEnabled = hasFringes;
	Object.assign(pipeline.chromaticAberration, { aberrationAmount: 30, radialIntensity: 0 });
	pipeline.chromaticAberration.direction.set(0, 1);
	const image = await read(scene);
	scene.dispose();
	return image;
}

/** Every second pixel of every second line. */
const halve = (image: Uint8ClampedArray) =>
	Uint8ClampedArray.from({ length: width * height * 4 }, (_, index) => {
		const [x, y, channel] = [Math.floor(index / 4) % width, Math.floor(index / 4 / width), index % 4];
		return image[(y * 2 * width * 2 + x * 2) * 4 + channel]!;
	});

/** How far the large frame with fringes is from the small one, and that from one without. */
export async function compareFringes(): Promise<{ difference: number; change: number }> {
	const shown = await draw(small, true);
	return { difference: compareImages(shown, halve(await draw(large, true))), change: compareImages(shown, await draw(small, false)) };
}
