import { wait } from "./tools.ts";

/** For long work: yields to the event loop whenever the main thread was blocked for long. */
export class Slices {
	private _start = performance.now();
	private _lastBreak = 0;

	/**
	 * @param _maxSlice Milliseconds.
	 * @param _patience Each slice lasts at least this many times as long as the page took last: it may have a large scene to draw.
	 */
	constructor(
		private readonly _maxSlice: number,
		private readonly _patience = 0,
	) {}

	async yieldIfDue(onBreak?: () => void): Promise<void> {
		const now = performance.now();
		if (now - this._start > Math.max(this._maxSlice, this._lastBreak * this._patience)) {
			onBreak?.();
			await wait(0);
			this._start = performance.now();
			this._lastBreak = this._start - now;
		}
	}
}
