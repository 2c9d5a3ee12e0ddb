import type { Scene } from "korvale";
import { drawWithoutHelpers } from "../../../../tools/scene/screenshot.ts";
import { wait, waitNextAnimationFrame } from "../../../../tools/tools.ts";
import type { CinematicSession } from "../session.ts";

export interface VideoFrames {
	/** The first frame, and the one after the last. */
	from: number;
	to: number;
	type: "720p" | "1080p" | "4k";
	width: number;
	height: number;
	signal: AbortSignal;
	onProgress(share: number): void;
	/** Gets the canvas while it shows a frame. */
	take(canvas: HTMLCanvasElement): Promise<void>;
}

/** Assets that never finish loading must not block a video for ever. */
const maxAttempts = 5;

/** Waits no longer than the user: a drawing that was killed never answers. */
export function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
	return new Promise((resolve, reject) => {
		// Errors after the task was abandoned must still be handled.
		work.then(resolve, reject);
		signal.throwIfAborted();
		signal.addEventListener("abort", () => reject(signal.reason), { once: true });
	});
}

/** Keeps the window responsive: it shows the progress and can be cancelled. A minimized window has no animation frames. */
const yieldToWindow = () => Promise.race([waitNextAnimationFrame(), wait(50)]);

/** Draws the cinematic frame by frame, each one complete, however long that takes. Afterwards scene and viewport are restored. */
export async function drawFrames(session: CinematicSession, scene: Scene, frames: VideoFrames): Promise<void> {
	const { preview } = session.editor.layout;
	const { fixedDimensions } = preview.state;
	const wasConstant = scene.useConstantAnimationDeltaTime;
	preview.setRenderScene(false);
	// Otherwise the size would change twice for each frame, which takes longer than drawing it.
	preview.setFixedDimensions(frames.type);
	scene.useConstantAnimationDeltaTime = true;
	try {
		await untilAborted(drawAll(session, scene, frames), frames.signal);
	} finally {
		scene.isStill = false;
		scene.getEngine().renderer?.holdVelocity?.(scene, false);
		scene.useConstantAnimationDeltaTime = wasConstant;
		session.preview.endRendering();
		preview.setFixedDimensions(fixedDimensions);
		preview.setRenderScene(true);
	}
}

async function drawAll(session: CinematicSession, scene: Scene, frames: VideoFrames): Promise<void> {
	const { from, to, signal, onProgress } = frames;
	const losses = scene.getEngine().renderer?.contextLosses;
	/** A save meanwhile gets the scene without the preview. */
	const awaitRelease = async () => {
		while (session.preview.isHeldBack) {
			await yieldToWindow();
		}
		signal.throwIfAborted();
		if (scene.isDisposed) {
			throw new Error("The scene was closed");
		}
		if (scene.getEngine().renderer?.contextLosses !== losses) {
			throw new Error("The GPU was reset");
		}
	};
	await awaitRelease();
	const showFrame = session.preview.beginRendering(scene);
	await scene.whenReadyAsync();
	for (let frame = from; frame < to; frame++) {
		await awaitRelease();
		showFrame(frame);
		await drawFrame(scene, frames, awaitRelease);
		onProgress((frame - from + 1) / (to - from));
		await yieldToWindow();
	}
	await awaitRelease();
}

/** After a loss of the GPU context, some browsers still show a canvas, but every copy of it is empty: the whole video would be black. */
function isEmpty(canvas: HTMLCanvasElement): boolean {
	const copy = new OffscreenCanvas(16, 9).getContext("2d", { willReadFrequently: true })!; // every page has it
	copy.drawImage(canvas, 0, 0, 16, 9);
	return copy.getImageData(0, 0, 16, 9).data.every((value) => value === 0);
}

async function drawFrame(scene: Scene, { width, height, take }: VideoFrames, awaitRelease: () => Promise<void>): Promise<void> {
	const { renderer } = scene.getEngine();
	let taken: Promise<void> | null = null;
	// All attempts show the same moment, however many it takes.
	renderer?.holdVelocity?.(scene, true);
	for (let attempt = 1; taken === null; attempt++) {
		if (attempt > 1) {
			scene.isStill = true;
			await scene.whenReadyAsync();
			await awaitRelease();
		}
		drawWithoutHelpers(scene, { width, height }, (canvas) => {
			if (!renderer?.isBehind || attempt === maxAttempts) {
				if (renderer?.contextLosses && isEmpty(canvas)) {
					throw new Error("Since the GPU was reset, the browser can't read rendered images. Save your work and restart the application");
				}
				taken = take(canvas);
			}
		});
	}
	scene.isStill = false;
	renderer?.holdVelocity?.(scene, false);
	await taken;
}
