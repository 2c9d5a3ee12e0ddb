// The same view in two sizes: what effects do must be as large in both.

import {
	DefaultRenderingPipeline,
	FreeCamera,
	MeshBuilder,
	MotionBlurPostProcess,
	PBRMaterial,
	RawTexture,
	Scene,
	SSRRenderingPipeline,
	Vector3,
} from "../../index.ts";
import { compareImages, openTestEngine, type TestEngine } from "../testEngine.page.ts";

/** A narrow part of a frame in Full HD, and of one in 4K. WebGL is offered everywhere. */
const [width, height] = [8, 1080];
const small = (await openTestEngine(false, width, height))!;
const large = (await openTestEngine(false, width * 2, height * 2))!;

const addPipeline = (scene: Scene, camera: FreeCamera) => new DefaultRenderingPipeline("pipeline", true, scene, [camera]);

const effects: Record<string, (scene: Scene, camera: FreeCamera) => void> = {
	"colour fringes"(scene, camera) {
		const pipeline = addPipeline(scene, camera);
		pipeline.chromaticAberrationEnabled = true;
		Object.assign(pipeline.chromaticAberration, { aberrationAmount: 30, radialIntensity: 0 });
		pipeline.chromaticAberration.direction.set(0, 1);
	},
	sharpening(scene, camera) {
		const pipeline = addPipeline(scene, camera);
		pipeline.sharpenEnabled = true;
		pipeline.sharpen.edgeAmount = 2;
	},
	grain(scene, camera) {
		const pipeline = addPipeline(scene, camera);
		pipeline.grainEnabled = true;
		pipeline.grain.intensity = 60;
	},
	"motion blur": (scene, camera) => void new MotionBlurPostProcess("blur", scene, camera),
	reflections: (scene, camera) => void new SSRRenderingPipeline("reflections", scene, [camera]),
};

export const effectNames = () => Object.keys(effects);

/** A striped wall behind a polished floor, as a camera sees them that has just moved. */
async function draw({ engine, read }: TestEngine, effect?: string): Promise<Uint8ClampedArray> {
	const scene = new Scene(engine);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -10), scene);
	const wall = MeshBuilder.CreatePlane("wall", { size: 20 }, scene);
	const stripes = new Uint8Array(Array.from({ length: 64 }, (_, line) => [...Array(3).fill(line % 2 ? 170 : 80), 255]).flat());
	wall.material = Object.assign(new PBRMaterial("stripes", scene), { unlit: true, albedoTexture: new RawTexture(stripes, 1, 64, scene) });
	const floor = MeshBuilder.CreateGround("floor", { width: 20, height: 20 }, scene);
	floor.position.y = -1;
	floor.material = Object.assign(new PBRMaterial("mirror", scene), { metallic: 1, roughness: 0 });
	if (effect) {
		effects[effect]!(scene, camera);
	}
	await read(scene);
	camera.position.y += 0.5;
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

/** How far the large frame with an effect is from the small one, and that from one without. */
export async function compare(effect: string): Promise<{ difference: number; change: number }> {
	const shown = await draw(small, effect);
	return { difference: compareImages(shown, halve(await draw(large, effect))), change: compareImages(shown, await draw(small)) };
}
