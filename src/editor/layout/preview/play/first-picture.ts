import type { Engine } from "korvale";
import type { Run } from "./run.ts";

/** Milliseconds from a game's first picture on. Where new things come all the time, none is ever whole. */
const longestCompletion = 5000;

/** Calls `show` once the canvas shows a whole picture of a game that is drawn from now on, unless its run is over before. */
export function onFirstPicture(engine: Engine, run: Run, show: () => void): void {
	let pictures = engine.drawing?.pictures;
	// One of before may still have been under way. In a game that never stands still, another one always is.
	let missing = 2;
	let end = Number.POSITIVE_INFINITY;
	const observer = engine.onEndFrameObservable.add(({ drawing }) => {
		if (drawing?.pictures !== pictures) {
			pictures = drawing?.pictures;
			missing -= drawing?.isWhole ? 1 : 0;
			end = Math.min(end, performance.now() + longestCompletion);
		}
		if (run.isOver || missing <= 0 || !drawing?.isBehind || performance.now() > end) {
			engine.onEndFrameObservable.remove(observer);
			if (!run.isOver) {
				show();
			}
		}
	});
}
