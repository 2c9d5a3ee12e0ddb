import { PhysicsMotionType, type Scene } from "korvale";
import { listShown } from "../../../../tools/scene/contents.ts";
import { drawWithoutHelpers } from "../../../../tools/scene/screenshot.ts";
import { wait, waitNextAnimationFrame } from "../../../../tools/tools.ts";
import type { CinematicSession } from "../session.ts";

export interface VideoFrames {
	/** The first frame, and the one after the last. */
	from: number;
	to: number;
	/** Frames a second that the video has. */
	rate: number;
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
	const { useConstantAnimationDeltaTime, constantAnimationDeltaTime, shutter } = scene;
	preview.setRenderScene(false);
	// Otherwise the size would change twice for each frame, which takes longer than drawing it.
	preview.setFixedDimensions(frames.type);
	scene.useConstantAnimationDeltaTime = true;
	scene.shutter = frames.rate / 60;
	try {
		await untilAborted(drawAll(session, scene, frames), frames.signal);
	} finally {
		scene.isStill = false;
		scene.getEngine().renderer?.holdVelocity?.(scene, false);
		Object.assign(scene, { useConstantAnimationDeltaTime, constantAnimationDeltaTime, shutter });
		session.preview.endRendering();
		preview.setFixedDimensions(fixedDimensions);
		preview.setRenderScene(true);
	}
}

async function drawAll(session: CinematicSession, scene: Scene, frames: VideoFrames): Promise<void> {
	const { from, to, rate, signal, onProgress } = frames;
	const { renderer } = scene.getEngine();
	/** A save meanwhile gets the scene without the preview, and a reset of the GPU takes a moment. */
	const awaitRelease = async () => {
		while (session.preview.isHeldBack || renderer?.isLost) {
			await yieldToWindow();
			signal.throwIfAborted();
		}
		signal.throwIfAborted();
		if (scene.isDisposed) {
			throw new Error("The scene was closed");
		}
	};
	await awaitRelease();
	const start = hasFallingBodies(scene) ? 0 : from;
	session.preview.beginRendering(scene, start);
	await scene.whenReadyAsync();
	// What falls has come as far by the first frame as it has in a video of the whole cinematic.
	for (let frame = start; frame < from; frame++) {
		scene.advance();
		if (frame % 60 === 0) {
			await yieldToWindow();
			await awaitRelease();
		}
	}
	// In sixtieths of a second, as all frames of a cinematic.
	const interval = 60 / rate;
	const count = Math.ceil((to - from) / interval - 1e-6);
	for (let index = 0; index < count; index++) {
		await awaitRelease();
		if (index > 0) {
			// No step is longer than while it plays.
			const steps = Math.ceil(interval - 1e-6);
			scene.constantAnimationDeltaTime = 1000 / rate / steps;
			for (let step = 1; step < steps; step++) {
				scene.advance();
			}
		}
		await drawFrame(scene, frames, awaitRelease);
		onProgress((index + 1) / count);
		await yieldToWindow();
	}
	await awaitRelease();
}

const hasFallingBodies = (scene: Scene): boolean =>
	[...listShown(scene, "meshes"), ...listShown(scene, "transformNodes")].some(
		({ physicsBody }) => physicsBody?.getMotionType() === PhysicsMotionType.DYNAMIC,
	);

/** A lost GPU context leaves an empty canvas. In some browsers, every copy of it stays empty: the whole video would be black. */
function isEmpty(canvas: HTMLCanvasElement): boolean {
	const copy = new OffscreenCanvas(16, 9).getContext("2d", { willReadFrequently: true })!; // every page has it
	copy.drawImage(canvas, 0, 0, 16, 9);
	return copy.getImageData(0, 0, 16, 9).data.every((value) => value === 0);
}

async function drawFrame(scene: Scene, { width, height, take }: VideoFrames, awaitRelease: () => Promise<void>): Promise<void> {
	const { renderer } = scene.getEngine();
	let taken: Promise<void> | null = null;
	let emptyCopies = 0;
	for (let attempt = 1; taken === null; attempt++) {
		if (attempt > 1) {
			// All attempts show the same moment, however many it takes.
			scene.isStill = true;
			await scene.whenReadyAsync();
			await yieldToWindow();
			await awaitRelease();
		}
		renderer?.holdVelocity?.(scene, true);
		drawWithoutHelpers(scene, { width, height }, (canvas) => {
			// The browser may not have told yet that the context is lost. If it isn't, the scene is see-through.
			if (isEmpty(canvas) && (emptyCopies === 0 || renderer?.contextLosses)) {
				if (++emptyCopies > maxAttempts) {
					throw new Error("Since the GPU was reset, the browser can't read rendered images. Save your work and restart the application");
				}
				attempt = 1;
			} else if (!renderer?.isBehind || attempt >= maxAttempts) {
				taken = take(canvas);
			}
		});
	}
	scene.isStill = false;
	renderer?.holdVelocity?.(scene, false);
	await taken;
}
