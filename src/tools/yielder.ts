/** Long enough to get on with the work, short enough that the page stays smooth. */
const maxSlice = 30;

/** Lets a long job of many small steps yield to the event loop: drawing, input, progress. */
export class Yielder {
	private _sliceStart = performance.now();

	/** Call it between two steps, awaited. Mostly it returns at once. */
	yieldIfDue(): Promise<void> | undefined {
		return performance.now() - this._sliceStart < maxSlice ? undefined : this.yieldNow();
	}

	/** Before a step that is long in itself. */
	yieldNow(): Promise<void> {
		return new Promise((resolve) =>
			setTimeout(() => {
				this._sliceStart = performance.now();
				resolve();
			}),
		);
	}
}
