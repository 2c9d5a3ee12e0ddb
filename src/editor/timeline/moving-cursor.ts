import { framesPerSecond } from "./frames.ts";

/** Milliseconds by which the cursor may be away from the time of the scene. */
const tolerance = 50;

/**
 * The time cursor of a timeline. While the time runs, the browser moves it by itself: written anew in each frame, its place would
 * have the whole page sorted into layers each time, which takes longer than the frame of a small scene.
 */
export class MovingCursor {
	private _run: Animation | null = null;
	private _start = 0;

	constructor(
		private readonly _element: HTMLElement,
		/** Where a frame is, in pixels. */
		private readonly _toPixels: (frame: number) => number,
	) {}

	/** Called whenever the time has changed. `end`: the frame up to which it runs on; null while it stands still. */
	follow(time: number, end: number | null): void {
		const passed = ((time - this._start) * 1000) / framesPerSecond;
		// A busy page, or one that was hidden, has lost some time.
		const isThere = end !== null && this._run !== null && Math.abs(Number(this._run.currentTime) - passed) < tolerance;
		if (!isThere) {
			this.place(time, end);
		}
	}

	/** The same after anything else has moved it. */
	place(time: number, end: number | null): void {
		this.stop();
		const at = (frame: number) => ({ transform: `translateX(${this._toPixels(frame)}px)` });
		Object.assign(this._element.style, at(time));
		if (end !== null && end > time) {
			this._start = time;
			this._run = this._element.animate([at(time), at(end)], { duration: ((end - time) * 1000) / framesPerSecond, fill: "forwards" });
		}
	}

	stop(): void {
		this._run?.cancel();
		this._run = null;
	}
}
