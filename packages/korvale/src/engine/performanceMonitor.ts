const frames = 60;

/** Frame times in milliseconds, of the last frame and averaged over the last second's worth of frames. */
export class PerformanceMonitor {
	private _times: number[] = [];
	instantaneousFrameTime = 0;

	sample(frameTime: number): void {
		this.instantaneousFrameTime = frameTime;
		this._times.push(frameTime);
		if (this._times.length > frames) {
			this._times.shift();
		}
	}

	get averageFrameTime(): number {
		return this._times.length === 0 ? 0 : this._times.reduce((sum, time) => sum + time, 0) / this._times.length;
	}

	get averageFPS(): number {
		return this.averageFrameTime === 0 ? 0 : 1000 / this.averageFrameTime;
	}

	get instantaneousFPS(): number {
		return this.instantaneousFrameTime === 0 ? 0 : 1000 / this.instantaneousFrameTime;
	}
}
