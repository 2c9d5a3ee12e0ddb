/*
 * Runs the play handlers against a real engine and canvas, for tests that need actual pixels and
 * events. `play` builds a small game and an editor with just the parts that are used here; the
 * exported functions call a handler with it and return plain values that can be compared. They set
 * the shared activity to "running" where the handler should find a game being played, and set it
 * back afterwards.
 */
import { Color4, Engine, FreeCamera, MeshBuilder, PointLight, RawTexture, Scene, StandardMaterial, Vector3 } from "korvale";
import type { Editor } from "../../editor/main.tsx";
import { setActivity } from "../../tools/activity.ts";
import { playHandlers } from "./play.ts";

/** A red game in which nothing moves, on an engine that shows it as the viewport does. */
async function play() {
	// Replaces the canvas of the call before. Its 200 × 100 are the size expected of a picture for
	// which no full size is given.
	document.body.innerHTML = '<canvas style="width:200px;height:100px"></canvas>';
	const canvas = document.querySelector("canvas")!;
	const engine = new Engine(canvas, { antialias: false });
	await engine.initialize();
	engine.registerView(canvas);
	const scene = new Scene(engine);
	scene.clearColor = new Color4(1, 0, 0, 1);
	new FreeCamera("camera", new Vector3(0, 0, -10), scene);
	engine.runRenderLoop(() => scene.render());
	const layout = { preview: { play: { scene } }, console: { nextEntryId: 0, getEntriesSince: () => [] }, selectTab() {} };
	return { canvas, scene, editor: { layout } as unknown as Editor };
}

async function readImage({ imageBase64, mimeType }: { imageBase64: string; mimeType: string }) {
	const image = new Image();
	image.src = `data:${mimeType};base64,${imageBase64}`;
	// Before the image is decoded, it has no size and nothing to draw.
	await image.decode();
	// One pixel is enough, as only the top left one is compared; the rest of the image falls
	// outside.
	const context = Object.assign(document.createElement("canvas"), { width: 1, height: 1 }).getContext("2d")!;
	context.drawImage(image, 0, 0);
	return { size: [image.width, image.height], pixel: [...context.getImageData(0, 0, 1, 1).data] };
}

export async function takeScreenshots() {
	const { scene, editor } = await play();
	const take = async (data: object) => readImage((await playHandlers.get_screenshot(scene, data, { editor })) as never);
	// The game shows what another camera sees, too: a black box.
	const canvas = document.createElement("canvas");
	const camera = new FreeCamera("behind", new Vector3(0, 0, -20), scene);
	// Reaches from z = -150 to -50, behind the camera of the game at -10 but in front of this one
	// at -20. A picture taken through the wrong camera would be black instead of red.
	MeshBuilder.CreateBox("box", { size: 100 }, scene).position.z = -100;
	camera.setTarget(new Vector3(0, 0, -100));
	scene.getEngine().registerView(canvas, camera);
	// Lets the render loop draw some frames with both views before pictures are taken.
	await new Promise((resolve) => setTimeout(resolve, 500));
	setActivity("running");
	// A width alone doesn't set the size, so the first picture is as large as the canvas.
	const images = [await take({ width: 300 }), await take({ width: 320, height: 90 })];
	setActivity("editing");
	return images;
}

/** How bright a fence is right after its first light has come, while many surfaces still need shaders for it. */
export async function lightUp() {
	const { scene, editor } = await play();
	scene.clearColor = new Color4(0, 0, 0, 1);
	const slots = ["diffuseTexture", "emissiveTexture", "bumpTexture"] as const;
	for (let index = 0; index < 8; index++) {
		const material = new StandardMaterial(`${index}`, scene);
		for (const [bit, slot] of slots.entries()) {
			// The bits of the index choose the textures: 5 is 101 in binary and gives diffuse and
			// bump, but no emissive one. So the eight materials all differ in what their shaders
			// need.
			material[slot] = index & (1 << bit) ? new RawTexture(new Uint8Array([128, 128, 255, 255]), 1, 1, scene) : null;
		}
		const box = MeshBuilder.CreateBox(`${index}`, { size: 1 }, scene);
		// Centers run from -8.75 to 8.75 in steps of 2.5, which is also the width of a box, so the
		// fence has no gaps from -10 to 10.
		box.position.x = (index - 3.5) * 2.5;
		box.scaling.set(2.5, 10, 1);
		box.material = material;
	}
	const take = async () => readImage((await playHandlers.get_screenshot(scene, {}, { editor })) as never);
	const { pixel: dark } = await take();
	new PointLight("lamp", new Vector3(0, 0, -10), scene);
	// Taken without any pause after the light was added, so the waiting is up to the handler.
	const { pixel: bright } = await take();
	scene.getEngine().dispose();
	return [dark[0], bright[0]];
}

/** What scripts of a game read of the events. */
export async function pressKeys() {
	const { canvas, scene, editor } = await play();
	const seen: unknown[] = [];
	window.addEventListener("keydown", ({ key, code, keyCode, which }) => seen.push([key, code, keyCode, which]));
	// Moves are heard on the canvas itself, keys on the window.
	canvas.addEventListener("pointermove", ({ movementX, buttons }) => seen.push([movementX, buttons]));
	const data = { keys: ["w", "Shift"], pointerMovement: [100, 0], click: "left", holdClick: true, durationMs: 50 };
	setActivity("running");
	await playHandlers.simulate_input(scene, data, { editor });
	setActivity("editing");
	// Two keys and the first move; the moves after it would only repeat it.
	return seen.slice(0, 3);
}
