const events = ["pointermove", "pointerdown", "pointerup", "wheel", "keydown", "keyup", "input", "drop", "resize"];

/** Knows whether the user is doing something on the page, so that changes are likely. */
export class UserActivity {
	private last = 0;
	private readonly listening = new AbortController();

	constructor() {
		const note = () => {
			this.last = performance.now();
		};
		for (const event of events) {
			globalThis.addEventListener?.(event, note, { capture: true, passive: true, signal: this.listening.signal });
		}
	}

	get isRecent(): boolean {
		return performance.now() - this.last < 1000;
	}

	dispose(): void {
		this.listening.abort();
	}
}
