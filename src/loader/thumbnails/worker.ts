import { ArcRotateCamera, Color4, Engine, LoadFile, type PlainRecord, Scene, Vector3 } from "korvale";
import "korvale-loaders";
import { forceCompileAllSceneMaterials } from "../../tools/material/compile.ts";
import { createSphere, lightAssetScene, parseMaterial, showModel } from "./asset-scene.ts";

// Draws one asset on a canvas of its own, answers, and is ended by whoever asked.

export interface ThumbnailWorkerRequest {
	id: string;
	type: "material" | "mesh";
	absolutePath: string;
	/** The project's folder, ending in "/". */
	rootUrl: string;
	serializedOverrideMaterial: PlainRecord | null;
	serializedEnvironmentTexture: PlainRecord | null;
}

/** Without a picture when the asset can't be shown. */
export interface ThumbnailWorkerResponse {
	id: string;
	preview: string;
}

async function fill(scene: Scene, request: ThumbnailWorkerRequest): Promise<void> {
	const { type, absolutePath, rootUrl, serializedOverrideMaterial, serializedEnvironmentTexture } = request;
	lightAssetScene(scene, serializedEnvironmentTexture, rootUrl);
	if (type === "mesh") {
		await showModel(scene, absolutePath, serializedOverrideMaterial, rootUrl);
		return;
	}
	scene.activeCamera = new ArcRotateCamera("camera", Math.PI / 4, Math.PI / 4, 10, Vector3.Zero(), scene);
	const record = JSON.parse(new TextDecoder().decode(await LoadFile(absolutePath))) as PlainRecord;
	createSphere(scene, 5).material = parseMaterial(scene, record, rootUrl);
}

async function draw(request: ThumbnailWorkerRequest): Promise<string> {
	const engine = new Engine(new OffscreenCanvas(256, 256), { antialias: true, audioEngine: false, limitDeviceRatio: 1 });
	await engine.initialize();
	const scene = new Scene(engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	await fill(scene, request);
	await scene.whenReadyAsync();
	await forceCompileAllSceneMaterials(scene);
	scene.render();
	const bytes = new Uint8Array(await (await engine.readCanvas()).arrayBuffer());
	return `data:image/png;base64,${btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""))}`;
}

self.onmessage = async ({ data }: MessageEvent<ThumbnailWorkerRequest>) => {
	const preview = await draw(data).catch((error) => {
		console.warn(`No picture of "${data.absolutePath}":`, error);
		return "";
	});
	const response: ThumbnailWorkerResponse = { id: data.id, preview };
	self.postMessage(response);
};
