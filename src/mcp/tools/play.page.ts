import { Color4, Engine, FreeCamera, Scene, Vector3 } from "korvale";
import type { Editor } from "../../editor/main.tsx";
import { playHandlers } from "./play.ts";

/** A red game in which nothing moves, on an engine that shows it as the viewport does. */
async function play() {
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

async function readPicture({ imageBase64, mimeType }: { imageBase64: string; mimeType: string }) {
	const image = new Image();
	image.src = `data:${mimeType};base64,${imageBase64}`;
	await image.decode();
	const context = Object.assign(document.createElement("canvas"), { width: 1, height: 1 }).getContext("2d")!;
	context.drawImage(image, 0, 0);
	return { size: [image.width, image.height], pixel: [...context.getImageData(0, 0, 1, 1).data] };
}

export async function takePictures() {
	const { scene, editor } = await play();
	const take = async (data: object) => readPicture((await playHandlers.get_screenshot(scene, data, { editor })) as never);
	await new Promise((resolve) => setTimeout(resolve, 500));
	return [await take({ width: 300 }), await take({ width: 320, height: 90 })];
}

/** What scripts of a game read of the events. */
export async function pressKeys() {
	const { canvas, scene, editor } = await play();
	const seen: unknown[] = [];
	window.addEventListener("keydown", ({ key, code, keyCode, which }) => seen.push([key, code, keyCode, which]));
	canvas.addEventListener("pointermove", ({ movementX, buttons }) => seen.push([movementX, buttons]));
	const data = { keys: ["w", "Shift"], pointerMovement: [100, 0], click: "left", holdClick: true, durationMs: 50 };
	await playHandlers.simulate_input(scene, data, { editor });
	return seen.slice(0, 3);
}
