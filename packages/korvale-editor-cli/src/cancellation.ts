/** The user had enough. No failure: whatever was done until then stays. */
export class CanceledError extends Error {
	constructor() {
		super("It was canceled.");
	}
}

/** Stops long work between two of its steps. */
export class CancellationToken {
	private readonly controller = new AbortController();

	get isCanceled(): boolean {
		return this.signal.aborted;
	}

	/** For work that can be cut off at any moment, such as other programs. */
	get signal(): AbortSignal {
		return this.controller.signal;
	}

	cancel(): void {
		this.controller.abort(new CanceledError());
	}

	/** For those who do the work: throws once it was canceled. */
	check(): void {
		this.signal.throwIfAborted();
	}
}
