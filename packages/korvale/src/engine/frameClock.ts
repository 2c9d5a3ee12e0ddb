/**
 * Runs a function on every animation frame. A hidden page gets no animation frames; there a timer takes over, if that is
 * wanted.
 */
export class FrameClock {
	private _frame: number | null = null;
	private _timer: ReturnType<typeof setTimeout> | null = null;
	private _running = false;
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

	private _schedule(): void {
		const tick = () => {
			// The next frame is booked first, so that an error in this one doesn't end the loop.
			this._schedule();
			this._onFrame();
		};
		const isHidden = globalThis.document?.hidden && this._runHidden();
		if (typeof requestAnimationFrame === "function" && !isHidden) {
			this._frame = requestAnimationFrame(tick);
		} else {
			this._timer = setTimeout(tick, 1000 / 60);
		}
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
