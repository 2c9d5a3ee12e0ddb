/** Milliseconds for which every frame counts after somebody has done something. */
const wakefulness = 1000;
/** Milliseconds from one frame to the next while nothing happens: what a script changes must show at once to the eye. */
const restingBeat = 160;

/**
 * Runs a function on every animation frame, or less often. A hidden page gets no animation frames; there a timer takes over,
 * if that is wanted. So it does while nothing happens: the frames themselves are what keeps a browser busy then.
 */
export class FrameClock {
	/** Frames a second at most. */
	maxFPS: number | undefined;
	/** When the next frame is due, with such a limit. */
	private _nextFrame = 0;
	private _frame: number | null = null;
	private _timer: ReturnType<typeof setTimeout> | null = null;
	private _running = false;
	private _wokenAt = Number.NEGATIVE_INFINITY;
	private _isResting = false;
	private readonly _reschedule = () => {
		if (this._running) {
			this._cancel();
			this._schedule();
		}
	};

	constructor(
		private readonly _onFrame: () => void,
		private readonly _runHidden: () => boolean,
	) {}

	start(): void {
		if (this._running) {
			return;
		}
		this._running = true;
		globalThis.document?.addEventListener("visibilitychange", this._reschedule);
		this._schedule();
	}

	stop(): void {
		this._running = false;
		globalThis.document?.removeEventListener("visibilitychange", this._reschedule);
		this._cancel();
	}

	/** Something has happened a moment ago. */
	get isAwake(): boolean {
		return performance.now() - this._wokenAt < wakefulness;
	}

	get isResting(): boolean {
		return this._isResting;
	}

	/** The next frame comes at once. */
	wake(): void {
		this._wokenAt = performance.now();
		if (this._isResting) {
			this._isResting = false;
			this._reschedule();
		}
	}

	/** The next frame may wait, unless something has happened a moment ago. */
	rest(): void {
		if (!this._isResting && !this.isAwake) {
			this._isResting = true;
			this._reschedule();
		}
	}

	private _schedule(): void {
		const tick = () => {
			// The next frame is booked first, so that an error in this one doesn't end the loop.
			this._schedule();
			if (this._isDue()) {
				this._onFrame();
			}
		};
		const isTimed = globalThis.document?.hidden ? this._runHidden() : this._isResting;
		if (typeof requestAnimationFrame === "function" && !isTimed) {
			this._frame = requestAnimationFrame(tick);
		} else {
			this._timer = setTimeout(tick, this._isResting ? restingBeat : 1000 / 60);
		}
	}

	/**
	 * With a highest frame rate, frames keep to a fixed beat. Counted from the last frame, each one that comes late would
	 * let the next be left out.
	 */
	private _isDue(): boolean {
		if (!this.maxFPS) {
			return true;
		}
		const now = performance.now();
		const beat = 1000 / this.maxFPS;
		// With some grace, since the screen's own beat is never quite even.
		if (now < this._nextFrame - beat / 10) {
			return false;
		}
		this._nextFrame = now - this._nextFrame > beat ? now + beat : this._nextFrame + beat;
		return true;
	}

	private _cancel(): void {
		if (this._frame !== null) {
			cancelAnimationFrame(this._frame);
			this._frame = null;
		}
		if (this._timer !== null) {
			clearTimeout(this._timer);
			this._timer = null;
		}
	}
}
