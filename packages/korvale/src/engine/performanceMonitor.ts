const frames = 60;
/** Milliseconds. */
const period = 1000;

/** Frame times in milliseconds, of the last frame and averaged over the last second. */
export class PerformanceMonitor {
	/** A ring buffer: the newest value replaces the oldest. */
	private readonly _times = new Float64Array(frames);
	private _count = 0;

	/** `isWaiting`: nothing new could be shown meanwhile, so that the frame before has lasted longer. */
	sample(frameTime: number, isWaiting = false): void {
		if (isWaiting && this._count > 0) {
			this._times[(this._count - 1) % frames]! += frameTime;
			return;
		}
		this._times[this._count % frames] = frameTime;
		this._count++;
	}

	get instantaneousFrameTime(): number {
		return this._count === 0 ? 0 : this._times[(this._count - 1) % frames]!;
	}

	get averageFrameTime(): number {
		let [sum, count] = [0, 0];
		while (count < Math.min(this._count, frames) && sum < period) {
			count++;
			sum += this._times[(this._count - count) % frames]!;
		}
		return count === 0 ? 0 : sum / count;
	}

	get averageFPS(): number {
		return this.averageFrameTime === 0 ? 0 : 1000 / this.averageFrameTime;
	}

	get instantaneousFPS(): number {
		return this.instantaneousFrameTime === 0 ? 0 : 1000 / this.instantaneousFrameTime;
	}
}
