/** The user has cancelled the work. This is not a failure: results up to then are kept. */
export class CanceledError extends Error {
	constructor() {
		super("It was canceled.");
	}
}

/** Cancels long work between two of its steps. */
export class CancellationToken {
	private readonly controller = new AbortController();

	get isCanceled(): boolean {
		return this.signal.aborted;
	}

	/** For work that can be cancelled at any moment, such as other programs. */
	get signal(): AbortSignal {
		return this.controller.signal;
	}

	cancel(): void {
		this.controller.abort(new CanceledError());
	}

	/** Called by the work itself: throws after it was cancelled. */
	check(): void {
		this.signal.throwIfAborted();
	}
}
