import { wait } from "./tools.ts";

/** For long work: yields to the event loop whenever the main thread was blocked for long. */
export class Slices {
	private start = performance.now();
	private lastBreak = 0;

	/**
	 * @param longest Milliseconds.
	 * @param patience Each slice lasts at least this many times as long as the page took last: it may have a large scene to draw.
	 */
	constructor(
		private readonly longest: number,
		private readonly patience = 0,
	) {}

	async giveWay(onBreak?: () => void): Promise<void> {
		const now = performance.now();
		if (now - this.start > Math.max(this.longest, this.lastBreak * this.patience)) {
			onBreak?.();
			await wait(0);
			this.start = performance.now();
			this.lastBreak = this.start - now;
		}
	}
}
