import { Engine, Scene } from "korvale";
import "korvale-loaders";
import { showModel } from "../../src/loader/thumbnails/asset-scene.ts";
import { getAssetThumbnailBase64 } from "../../src/loader/thumbnails/thumbnails.ts";

const rootUrl = "/";

async function drawInPage(path: string): Promise<void> {
	const canvas = document.createElement("canvas");
	canvas.width = canvas.height = 256;
	const engine = new Engine(canvas, { antialias: true, audioEngine: false });
	await engine.initialize();
	const scene = new Scene(engine);
	await showModel(scene, path, null, rootUrl);
	await scene.whenReadyAsync();
	scene.render();
	await engine.readCanvas();
	scene.dispose();
	engine.dispose();
}

async function drawThumbnail(path: string): Promise<void> {
	const options = { type: "mesh", rootUrl, serializedOverrideMaterial: null, serializedEnvironmentTexture: null } as const;
	if ((await getAssetThumbnailBase64(path, options)) === "") {
		throw new Error(`No thumbnail of "${path}" was drawn.`);
	}
}

/** Milliseconds for each. */
async function measureThumbnail(path: string): Promise<{ page: number; thumbnail: number }> {
	const start = performance.now();
	await drawInPage(path);
	const middle = performance.now();
	await drawThumbnail(path);
	return { page: middle - start, thumbnail: performance.now() - middle };
}

Object.assign(window, { measureThumbnail });
