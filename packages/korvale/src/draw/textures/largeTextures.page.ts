/*
 * Draws one plane with a plain green texture of a chosen width and hands back the colour in the
 * middle of the picture. `open` has to succeed first, as it sets the engine that `readSurface`
 * draws with.
 */
import { FreeCamera, MeshBuilder, PBRMaterial, Scene, Texture, Vector3 } from "../../index.ts";
import { openTestEngine, type TestEngine } from "../testEngine.page.ts";

let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, 16, 16);
	if (opened) {
		testEngine = opened;
	}
	return opened !== null;
}

/** The middle of a surface with a green texture, so many times as wide as the GPU takes them. */
export async function readSurface(times: number): Promise<number[]> {
	// With a limit of 8192, 1.5 gives 12288 by 8 pixels, which `fit` shrinks to 8192 by 5.
	const canvas = new OffscreenCanvas(testEngine.engine.getCaps().maxTextureSize * times, 8);
	const context = canvas.getContext("2d")!;
	context.fillStyle = "rgb(0 255 0)";
	context.fillRect(0, 0, canvas.width, canvas.height);
	const buffer = await (await canvas.convertToBlob()).arrayBuffer();

	const scene = new Scene(testEngine.engine);
	new FreeCamera("camera", new Vector3(0, 0, -1), scene);
	const material = new PBRMaterial("green", scene);
	material.unlit = true;
	material.albedoTexture = await new Promise<Texture>((resolve, reject) => {
		const texture: Texture = new Texture(null, scene, {
			buffer,
			mimeType: "image/png",
			onLoad: () => resolve(texture),
			onError: (message) => reject(new Error(message)),
		});
	});
	MeshBuilder.CreatePlane("surface", { size: 4 }, scene).material = material;
	const pixels = await testEngine.read(scene);
	scene.dispose();
	// Row 8, column 8 of 16 by 16 pixels with four bytes each: byte 544.
	const middle = (8 * 16 + 8) * 4;
	return [...pixels.subarray(middle, middle + 3)];
}
