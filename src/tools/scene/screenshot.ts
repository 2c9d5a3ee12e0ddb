import { files } from "desktop-shell/page";
import type { Scene } from "korvale";
import { toast } from "../../ui/toaster.tsx";
import { isPlaying } from "../activity.ts";
import { saveSingleFileDialog } from "../dialog.ts";
import { listen } from "../listen.ts";
import { reasonOf } from "../reason.ts";
import { readBlobAsDataUrl } from "../tools.ts";

export interface ScreenshotSize {
	width: number;
	height: number;
}

/** Milliseconds to wait for the first frame, since the scene may not be drawn at all. */
const startTimeout = 2000;

/** A large scene takes seconds with software rendering. */
const drawTimeout = 30_000;

/** How long the main thread may be blocked while effects accumulate frames. */
const accumulationTimeout = 3000;

/** Waits until the canvas is drawn. Otherwise the frames would only pile up, and block the page at the end. */
function awaitCanvas(canvas: CanvasImageSource) {
	const pixel = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!; // every page has it
	pixel.drawImage(canvas, 0, 0, 1, 1);
	pixel.getImageData(0, 0, 1, 1);
}

/** Some effects accumulate several frames. If each takes long, fewer must do. */
function finishEffects(scene: Scene) {
	const engine = scene.getEngine();
	const end = performance.now() + accumulationTimeout;
	const { isStill } = scene;
	scene.isStill = true;
	while (engine.renderer?.isAccumulating?.(scene) && performance.now() < end) {
		scene.render();
		awaitCanvas(engine.ownCanvas!); // only called in windows, which have one
	}
	scene.isStill = isStill;
}

/** Everything that is drawn over a scene only to edit it. Each function hides something, and returns one that shows it again. */
const helpers = new WeakMap<Scene, Set<() => () => void>>();

/** Hides handles, outlines and overlays for a screenshot. Returns a function to end that. */
export function leaveOutOfScreenshots(scene: Scene, hide: () => () => void): () => void {
	const known = helpers.get(scene) ?? new Set();
	helpers.set(scene, known.add(hide));
	return () => known.delete(hide);
}

function hideHelpers(scene: Scene): () => void {
	const bringBack = [...(helpers.get(scene) ?? [])].map((hide) => hide());
	return () => {
		for (const show of bringBack) {
			show();
		}
	};
}

/**
 * The scene as the viewport shows it, in the same size; null if it isn't being drawn. It uses the viewport's own frames, so the
 * page stays responsive where drawing takes long.
 */
export async function captureView(scene: Scene): Promise<HTMLCanvasElement | null> {
	const engine = scene.getEngine();
	const camera = scene.activeCamera;
	if (!engine.ownCanvas || !camera || isPlaying()) {
		return null;
	}
	const [width, height] = [engine.getRenderWidth(), engine.getRenderHeight()];
	const canvas = Object.assign(document.createElement("canvas"), { width, height });
	const view = engine.registerView(canvas, camera);
	view.customResize = () => engine.setSize(width, height);
	let lastRendered = Number.POSITIVE_INFINITY;
	let bringBack: (() => void) | undefined;
	const stops: (() => void)[] = [];
	try {
		return await new Promise((resolve) => {
			const giveUp = () => resolve(null);
			const timeouts = [setTimeout(() => Number.isFinite(lastRendered) || giveUp(), startTimeout), setTimeout(giveUp, drawTimeout)];
			view.onFrameShown = () => resolve(canvas);
			stops.push(
				() => timeouts.forEach(clearTimeout),
				listen(scene.onBeforeRenderObservable, () => {
					if (engine.activeView === view) {
						lastRendered = performance.now();
						bringBack = hideHelpers(scene);
					}
				}),
				listen(scene.onAfterRenderObservable, () => {
					bringBack?.();
					bringBack = undefined;
				}),
				// From then on, frames don't show the scene: a game has begun before this view had its turn, or a video is rendered.
				listen(engine.onEndFrameObservable, () => {
					if (isPlaying() || engine.frameStart - lastRendered > startTimeout) {
						giveUp();
					}
				}),
				listen(scene.onDisposeObservable, giveUp),
			);
		});
	} finally {
		engine.unregisterView(canvas);
		for (const stop of stops) {
			stop();
		}
	}
}

/**
 * Draws the scene separately in another size. The canvas shows that frame while `take` runs; the next one shows the previous view
 * again.
 */
export function drawWithoutHelpers<T>(scene: Scene, size: ScreenshotSize, take: (canvas: HTMLCanvasElement) => T): T {
	const engine = scene.getEngine();
	const [width, height] = [engine.getRenderWidth(), engine.getRenderHeight()];
	const bringBack = hideHelpers(scene);
	engine.interfaceScale = Math.max(1, size.height / 1080);
	try {
		engine.setSize(size.width, size.height);
		scene.render();
		finishEffects(scene);
		engine.renderer?.finishView();
		return take(engine.ownCanvas as HTMLCanvasElement); // that of a viewport is an element
	} finally {
		engine.interfaceScale = null;
		engine.setSize(width, height);
		bringBack();
	}
}

const drawAlone = (scene: Scene, size: ScreenshotSize): Promise<Blob> =>
	drawWithoutHelpers(scene, size, () => scene.getEngine().readCanvas());

/** An image of exactly this size, as a PNG; null if the scene isn't being drawn. */
async function takeScreenshot(scene: Scene, size: ScreenshotSize): Promise<Blob | null> {
	const engine = scene.getEngine();
	if (!engine.ownCanvas) {
		return null;
	}
	return new Promise((resolve, reject) => {
		const finish = (image: Blob | Promise<Blob> | null) => {
			clearTimeout(timeout);
			scene.onAfterRenderObservable.remove(drawn);
			engine.onBeginFrameObservable.remove(begun);
			Promise.resolve(image).then(resolve, reject);
		};
		const timeout = setTimeout(() => finish(null), startTimeout);
		let isDrawn = false;
		const drawn = scene.onAfterRenderObservable.add(() => {
			isDrawn ||= engine.isInMainView;
		});
		// Between two frames, so that the user never sees it.
		const begun = engine.onBeginFrameObservable.add(() => {
			if (isDrawn) {
				finish(drawAlone(scene, size));
			}
		});
	});
}

/**
 * The next regular frame. For scenes that must not be drawn an extra time, such as a game's: that would advance the game by a
 * step. Null if it isn't being drawn.
 */
export function readNextFrame(scene: Scene): Promise<Blob | null> {
	const engine = scene.getEngine();
	return new Promise((resolve, reject) => {
		const finish = (image: Promise<Blob> | null) => {
			clearTimeout(timeout);
			scene.onAfterRenderObservable.remove(drawn);
			Promise.resolve(image).then(resolve, reject);
		};
		const timeout = setTimeout(() => finish(null), startTimeout);
		const drawn = scene.onAfterRenderObservable.add(() => engine.isInMainView && finish(engine.readCanvas()));
	});
}

/** Scales an image. */
export async function resizeImage(image: Blob, { width, height }: ScreenshotSize): Promise<Blob> {
	const bitmap = await createImageBitmap(image, { resizeWidth: width, resizeHeight: height, resizeQuality: "high" });
	const canvas = new OffscreenCanvas(width, height);
	canvas.getContext("2d")!.drawImage(bitmap, 0, 0); // a new canvas has one
	bitmap.close();
	return canvas.convertToBlob({ type: "image/png" });
}

export async function encodePng(canvas: HTMLCanvasElement): Promise<Blob> {
	const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png"));
	if (!png) {
		throw new Error("The image could not be encoded.");
	}
	return png;
}

/** Without a size, as the viewport shows it. */
async function takePng(scene: Scene, size?: ScreenshotSize): Promise<Blob | null> {
	if (size) {
		return takeScreenshot(scene, size);
	}
	const canvas = await captureView(scene);
	return canvas && encodePng(canvas);
}

/** As a PNG data URL; nothing when the scene is not being drawn. */
export async function getBase64SceneScreenshot(scene: Scene, size?: ScreenshotSize): Promise<string | undefined> {
	const image = await takePng(scene, size);
	return image ? readBlobAsDataUrl(image) : undefined;
}

export async function getBufferSceneScreenshot(scene: Scene, size?: ScreenshotSize): Promise<Uint8Array | null> {
	const image = await takePng(scene, size);
	return image && new Uint8Array(await image.arrayBuffer());
}

/** Asks the user for a path. Also reports when there is no image, or when it can't be saved. */
export async function saveSceneScreenshot(scene: Scene, size?: ScreenshotSize): Promise<void> {
	try {
		const image = await getBufferSceneScreenshot(scene, size);
		if (!image) {
			throw new Error("the scene is not being drawn");
		}
		const path = saveSingleFileDialog({ title: "Save scene screenshot", filters: [{ name: "PNG Image", extensions: ["png"] }] });
		if (path) {
			await files.write(path, image);
		}
	} catch (error) {
		toast.error(`The screenshot was not saved: ${reasonOf(error)}`);
	}
}
