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

/** Something that never comes must not hold up a video. */
const mostAttempts = 5;

/**
 * Draws the film frame by frame. Each one lacks nothing, however long that takes. Afterwards the scene and its picture are as
 * before.
 */
export async function drawFrames(session: CinematicSession, scene: Scene, frames: VideoFrames): Promise<void> {
	const { from, to, type, signal, onProgress } = frames;
	const { preview } = session.editor.layout;
	const { fixedDimensions } = preview.state;
	const wasConstant = scene.useConstantAnimationDeltaTime;
	preview.setRenderScene(false);
	// Else the size would change twice for each frame, which takes longer than to draw it.
	preview.setFixedDimensions(type);
	scene.useConstantAnimationDeltaTime = true;
	try {
		const showFrame = session.picture.beginRendering(scene);
		await scene.whenReadyAsync();
		for (let frame = from; frame < to; frame++) {
			signal.throwIfAborted();
			if (scene.isDisposed) {
				throw new Error("The scene was closed");
			}
			showFrame(frame);
			await drawFrame(scene, frames);
			onProgress((frame - from + 1) / (to - from));
			// The window shows how far it is, and hears its user. A minimized one has no frames.
			await Promise.race([waitNextAnimationFrame(), wait(50)]);
		}
	} finally {
		scene.useConstantAnimationDeltaTime = wasConstant;
		session.picture.endRendering();
		preview.setFixedDimensions(fixedDimensions);
		preview.setRenderScene(true);
	}
}

async function drawFrame(scene: Scene, { width, height, take }: VideoFrames): Promise<void> {
	const { drawing } = scene.getEngine();
	try {
		for (let attempt = 1; ; attempt++) {
			let taken: Promise<void> | null = null;
			drawWithoutHelpers(scene, { width, height }, (canvas) => {
				if (!drawing?.isBehind || attempt === mostAttempts) {
					taken = take(canvas);
				}
			});
			if (taken) {
				return await taken;
			}
			// The next picture shows the same moment, with what was missing.
			scene.isStill = true;
			await scene.whenReadyAsync();
		}
	} finally {
		scene.isStill = false;
	}
}
