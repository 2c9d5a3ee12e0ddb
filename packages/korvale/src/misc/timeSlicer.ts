/** Milliseconds after which a long piece of work lets the page draw. */
const sliceLength = 8;

export class TimeSlicer {
	private _end = performance.now() + sliceLength;

	get isDue(): boolean {
		return performance.now() > this._end;
	}

	async take(): Promise<void> {
		await new Promise((resolve) => setTimeout(resolve, 0));
		this._end = performance.now() + sliceLength;
	}
}
