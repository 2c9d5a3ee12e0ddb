import type { Scene } from "korvale";

/** Milliseconds from the scene's first frame. If new objects keep coming, no frame is ever complete. */
const completionTimeout = 5000;
/**
 * A slow machine draws fewer frames in that time, each with a few more objects. Until it has drawn this many, the time starts
 * again with each frame.
 */
const minFrames = 12;

/** Calls `show` once the canvas shows a complete frame of the scene. Never calls it if the scene is disposed before. */
export function onFirstPicture(scene: Scene, show: () => void): void {
	const engine = scene.getEngine();
	let frames = engine.renderer?.frameCount;
	// The first complete frame may have been started earlier. In a game that is always moving, there is always a second one.
	let missing = 2;
	let count = 0;
	let first = Number.POSITIVE_INFINITY;
	let last = first;
	const observer = engine.onEndFrameObservable.add(({ renderer }) => {
		if (renderer?.frameCount !== frames) {
			frames = renderer?.frameCount;
			missing -= renderer?.isWhole ? 1 : 0;
			count++;
			last = performance.now();
			first = Math.min(first, last);
		}
		const isLate = performance.now() > (count < minFrames ? last : first) + completionTimeout;
		if (scene.isDisposed || missing <= 0 || !renderer?.isBehind || isLate) {
			engine.onEndFrameObservable.remove(observer);
			if (!scene.isDisposed) {
				show();
			}
		}
	});
}

/**
 * A game's time starts when the player can see it: the first frame can take seconds, and an opening cinematic would be over by
 * then. Until then, the scene stays at its first moment.
 */
export function startWithFirstFrame(scene: Scene): void {
	scene.onBeforeRenderObservable.addOnce(() => {
		const engine = scene.getEngine();
		// Code that draws without the engine's loop gets the frame immediately.
		if (!engine.renderer || !engine.isInFrame) {
			return;
		}
		scene.isUnseen = true;
		onFirstPicture(scene, () => {
			// The next frame still includes the time that the first one took.
			scene.onAfterRenderObservable.addOnce(() => {
				scene.isUnseen = false;
			});
		});
	});
}
