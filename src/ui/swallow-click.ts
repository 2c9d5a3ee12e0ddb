/** For the end of a drag: the release would count as a click on what is there. */
export function swallowClick(): void {
	const stop = (event: Event) => event.stopPropagation();
	window.addEventListener("click", stop, { capture: true, once: true });
	setTimeout(() => window.removeEventListener("click", stop, { capture: true }));
}

/** Escape ends a drag while the button is still held down. */
export function swallowClickOfRelease(): void {
	const waiting = new AbortController();
	const options = { signal: waiting.signal, capture: true };
	window.addEventListener("pointerup", swallowClick, { ...options, once: true });
	window.addEventListener("pointerdown", () => waiting.abort(), options);
}
