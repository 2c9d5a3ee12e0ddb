const frames = 60;

/** Frame times in milliseconds, of the last frame and averaged over the last second's worth of frames. */
export class PerformanceMonitor {
	/** A ring buffer: the newest value replaces the oldest. */
	private readonly _times = new Float64Array(frames);
	private _count = 0;
	instantaneousFrameTime = 0;

	sample(frameTime: number): void {
		this.instantaneousFrameTime = frameTime;
		this._times[this._count % frames] = frameTime;
		this._count++;
	}

	get averageFrameTime(): number {
		// Values that don't exist yet are 0.
		return this._count === 0 ? 0 : this._times.reduce((sum, time) => sum + time, 0) / Math.min(this._count, frames);
	}

	get averageFPS(): number {
		return this.averageFrameTime === 0 ? 0 : 1000 / this.averageFrameTime;
	}

	get instantaneousFPS(): number {
		return this.instantaneousFrameTime === 0 ? 0 : 1000 / this.instantaneousFrameTime;
	}
}
