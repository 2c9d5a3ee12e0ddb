import { installFileUrls } from "desktop-shell/page";
import { ArcRotateCamera, Color4, Engine, LoadFile, type PlainRecord, Scene, toBase64, Vector3 } from "korvale";
import "korvale-materials";
import { forceCompileAllSceneMaterials } from "../../tools/material/compile.ts";
import { configureDecoders } from "../decoders.ts";
import { registerFormats } from "../formats.ts";
import type { ListFolder } from "../named-files.ts";
import { createSphere, lightAssetScene, parseMaterial, showModel } from "./asset-scene.ts";
import { convertHere } from "./convert-here.ts";
import { decodeSmall } from "./small-images.ts";

// Draws one asset on a canvas of its own and sends the image. The caller ends the worker.

self.createImageBitmap = decodeSmall(createImageBitmap.bind(self)) as typeof createImageBitmap; // nobody cuts parts out of images
installFileUrls();
configureDecoders();
/** Only pages can list folders, so the worker asks its page. */
const list: ListFolder = (folder) =>
	new Promise((resolve) => {
		const { port1, port2 } = new MessageChannel();
		port1.onmessage = ({ data }) => resolve(data);
		self.postMessage({ folder, port: port2 } satisfies ThumbnailWorkerQuestion, { transfer: [port2] });
	});
registerFormats(convertHere);

export interface ThumbnailWorkerRequest {
	id: string;
	type: "material" | "mesh";
	absolutePath: string;
	/** The project's folder, with "/" at its end. */
	rootUrl: string;
	serializedOverrideMaterial: PlainRecord | null;
	serializedEnvironmentTexture: PlainRecord | null;
}

export interface ThumbnailWorkerResponse {
	id: string;
	/** Null while the asset is loading; empty when it can't be shown. */
	preview: string | null;
	/** The names of files that the model refers to and that don't exist. */
	missing: string[];
	/** The pictures on its surface, by their paths in the project, with the tags of their files. */
	pictures: Record<string, string | null>;
}

/** Asks for the files of a folder. */
export interface ThumbnailWorkerQuestion {
	folder: string;
	port: MessagePort;
}

async function fill(scene: Scene, request: ThumbnailWorkerRequest, onMissing: (name: string) => void): Promise<void> {
	const { type, absolutePath, rootUrl, serializedOverrideMaterial, serializedEnvironmentTexture } = request;
	lightAssetScene(scene, serializedEnvironmentTexture, rootUrl);
	if (type === "mesh") {
		await showModel(scene, absolutePath, serializedOverrideMaterial, rootUrl, { list, onMissing });
		return;
	}
	scene.activeCamera = new ArcRotateCamera("camera", Math.PI / 4, Math.PI / 4, 200, Vector3.Zero(), scene);
	const record = JSON.parse(new TextDecoder().decode(await LoadFile(absolutePath))) as PlainRecord;
	createSphere(scene).material = parseMaterial(scene, record, rootUrl);
}

type Found = Pick<ThumbnailWorkerResponse, "missing" | "pictures">;

async function draw(request: ThumbnailWorkerRequest, { missing, pictures }: Found, tellProgress: () => void): Promise<string> {
	const engine = new Engine(new OffscreenCanvas(256, 256), { antialias: true, audioEngine: false, limitDeviceRatio: 1 });
	await engine.initialize();
	tellProgress();
	const scene = new Scene(engine);
	scene.clearColor = new Color4(0, 0, 0, 1);
	await fill(scene, request, (name) => missing.push(name));
	tellProgress();
	await scene.whenReadyAsync();
	for (const { isCube, internalTexture } of scene.textures) {
		if (!isCube && internalTexture?.url?.startsWith(request.rootUrl)) {
			pictures[internalTexture.url.slice(request.rootUrl.length)] = internalTexture.tag;
		}
	}
	tellProgress();
	await forceCompileAllSceneMaterials(scene);
	tellProgress();
	scene.render();
	return `data:image/png;base64,${toBase64(await (await engine.readCanvas()).arrayBuffer())}`;
}

self.onmessage = async ({ data }: MessageEvent<ThumbnailWorkerRequest>) => {
	const found: Found = { missing: [], pictures: {} };
	const answer = (preview: string | null) => self.postMessage({ id: data.id, preview, ...found } satisfies ThumbnailWorkerResponse);
	try {
		answer(await draw(data, found, () => answer(null)));
	} catch (error) {
		console.warn(`No thumbnail of "${data.absolutePath}":`, error);
		answer("");
	}
};
