/** The user had enough. No failure: whatever was done until then stays. */
export class CanceledError extends Error {
	constructor() {
		super("It was canceled.");
	}
}

/** Stops long work between two of its steps. */
export class CancellationToken {
	isCanceled = false;

	cancel(): void {
		this.isCanceled = true;
	}

	/** For those who do the work: throws once it was canceled. */
	check(): void {
		if (this.isCanceled) {
			throw new CanceledError();
		}
	}
}
