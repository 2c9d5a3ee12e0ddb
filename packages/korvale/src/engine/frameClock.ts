/** Milliseconds after an event in which every frame is drawn. */
const wakefulness = 1000;
/** Milliseconds between two frames while nothing happens. Changes by a script must still seem immediate. */
const restingBeat = 160;

/**
 * Calls a function for every animation frame, or less often. Hidden pages get no animation frames, so a timer can replace them. A
 * timer is also used while nothing happens, because requesting animation frames keeps a browser busy.
 */
export class FrameClock {
	/** The maximum number of frames per second. */
	maxFPS: number | undefined;
	/** When the next frame is due, if there is a maximum. */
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

	/** Something has happened recently. */
	get isAwake(): boolean {
		return performance.now() - this._wokenAt < wakefulness;
	}

	get isResting(): boolean {
		return this._isResting;
	}

	/** Requests the next frame immediately. */
	wake(): void {
		this._wokenAt = performance.now();
		if (this._isResting) {
			this._isResting = false;
			this._reschedule();
		}
	}

	/** The next frame may be delayed, unless something has happened recently. */
	rest(): void {
		if (!this._isResting && !this.isAwake) {
			this._isResting = true;
			this._reschedule();
		}
	}

	private _schedule(): void {
		const tick = () => {
			// The next frame is requested first, so that an error in this one doesn't end the loop.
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
	 * With a maximum frame rate, frames are due at regular times. If they were counted from the last frame, each late one would
	 * cause the next to be skipped.
	 */
	private _isDue(): boolean {
		if (globalThis.document?.hidden && !this._runHidden()) {
			return false; // Firefox asks hidden pages for frames, too, seconds apart
		}
		if (!this.maxFPS) {
			return true;
		}
		const now = performance.now();
		const beat = 1000 / this.maxFPS;
		// With a tolerance, because the intervals of a screen vary a little.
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
