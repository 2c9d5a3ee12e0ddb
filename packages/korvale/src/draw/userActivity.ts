const events = ["pointermove", "pointerdown", "pointerup", "click", "wheel", "keydown", "keyup", "input", "drop", "resize"];

/** Tells when the user does something on the page, so that changes are likely. Returns a function to stop. */
export function followUser(onActivity: () => void): () => void {
	const listening = new AbortController();
	for (const event of events) {
		globalThis.addEventListener?.(event, onActivity, { capture: true, passive: true, signal: listening.signal });
	}
	return () => listening.abort();
}
