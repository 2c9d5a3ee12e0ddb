/** A measured value: the latest, and its averages. */
export class PerfCounter {
	current = 0;
	lastSecAverage = 0;
	count = 0;
	total = 0;

	private _secondStart = 0;
	private _secondTotal = 0;
	private _secondCount = 0;

	get average(): number {
		return this.count === 0 ? 0 : this.total / this.count;
	}

	add(value: number, now = performance.now()): void {
		this.current = value;
		this.total += value;
		this.count++;
		this._secondTotal += value;
		this._secondCount++;
		// The first value counts as a full window, so that the average isn't 0 for a second.
		// Windows close only when a value is added; after a pause, the old average stays until
		// then.
		if (now - this._secondStart >= 1000 || this.count === 1) {
			this.lastSecAverage = this._secondTotal / this._secondCount;
			this._secondStart = now;
			this._secondTotal = 0;
			this._secondCount = 0;
		}
	}
}
