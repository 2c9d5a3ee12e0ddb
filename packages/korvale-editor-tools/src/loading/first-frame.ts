import type { Scene } from "korvale";

/** Milliseconds from a scene's first frame on. Where new things come all the time, none is ever whole. */
const completionTimeout = 5000;
/** A slow machine makes fewer in that time, each with a few things more. It has longer, as long as others come. */
const minFrames = 12;

/** Calls `show` once the canvas shows a complete frame of a scene that is drawn from now on; never, when the scene ends before. */
export function onFirstPicture(scene: Scene, show: () => void): void {
	const engine = scene.getEngine();
	let frames = engine.renderer?.frameCount;
	// An earlier frame may still have been pending. In a game that never stands still, another one always is.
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
 * A game's time begins when it is seen: its first frame can take seconds, and an opening cinematic would be over by then. Until
 * then the scene stands still in its first moment.
 */
export function startWithFirstFrame(scene: Scene): void {
	scene.onBeforeRenderObservable.addOnce(() => {
		const engine = scene.getEngine();
		// Whoever draws without the engine's loop has the frame at once.
		if (!engine.renderer || !engine.isInFrame) {
			return;
		}
		scene.isStill = true;
		onFirstPicture(scene, () => {
			// The next frame still counts the time that the first frame took.
			scene.onAfterRenderObservable.addOnce(() => {
				scene.isStill = false;
			});
		});
	});
}
