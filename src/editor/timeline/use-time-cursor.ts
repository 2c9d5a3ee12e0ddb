import { type RefObject, useLayoutEffect, useRef } from "react";
import { listen } from "../../tools/listen.ts";
import type { Clock } from "./clock.ts";
import { framesPerSecond } from "./frames.ts";

/** The cursor's tolerated deviation from the time of the scene, in milliseconds. */
const tolerance = 50;

const toMilliseconds = (frames: number) => (frames * 1000) / framesPerSecond;

/**
 * The time cursor of a timeline. During playback, the browser animates it: if its position were set in each frame, the browser
 * would update the layers of the whole page each time, which takes longer than a frame of a small scene.
 */
class MovingCursor {
	private _run: Animation | null = null;
	/** Where and when the animation has started. */
	private _start = { time: 0, now: 0 };

	constructor(
		private readonly _element: HTMLElement,
		/** Where a frame is, in pixels. */
		private readonly _toPixels: (frame: number) => number,
	) {}

	/** Call it whenever the time has changed. `end`: the frame up to which it plays; null while it is stopped. */
	follow(time: number, end: number | null): void {
		const { time: from, now } = this._start;
		const ahead = performance.now() - now - toMilliseconds(time - from);
		// A busy or hidden page may have lost some time.
		if (!this._run || end === null || Math.abs(ahead) > tolerance) {
			this.place(time, end);
		}
	}

	/** The same after anything else has moved it. */
	place(time: number, end: number | null): void {
		this.stop();
		const at = (frame: number) => ({ transform: `translateX(${this._toPixels(frame)}px)` });
		Object.assign(this._element.style, at(time));
		this._element.ariaValueNow = String(time); // for screen readers
		if (end !== null && end > time) {
			this._start = { time, now: performance.now() };
			this._run = this._element.animate([at(time), at(end)], { duration: toMilliseconds(end - time), fill: "forwards" });
		}
	}

	stop(): void {
		this._run?.cancel();
		this._run = null;
	}
}

/** Keeps an element at the current time. During playback, nothing else is redrawn for it. `start`: pixels to frame 0. */
export function useTimeCursor(clock: Clock, scale: number, start = 0): RefObject<HTMLDivElement | null> {
	const element = useRef<HTMLDivElement>(null);
	useLayoutEffect(() => {
		const moving = new MovingCursor(element.current!, (frame) => start + frame * scale);
		moving.place(clock.shownTime, clock.playingUntil);
		const stopListening = listen(clock.onTimeChanged, (time) => moving.follow(time, clock.playingUntil));
		return () => {
			moving.stop();
			stopListening();
		};
	}, [clock, scale, start]);
	return element;
}
