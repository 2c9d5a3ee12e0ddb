import type { Engine } from "./engine.ts";

/**
 * Listens to the user's events in the engine's page, and in the frame that contains the input element, if there is one: a page
 * doesn't receive the events of its frames.
 */
export function listenToUser(engine: Engine, events: readonly string[], listener: () => void, signal: AbortSignal): void {
	const listen = (page: typeof globalThis) => {
		for (const event of events) {
			page.addEventListener?.(event, listener, { capture: true, passive: true, signal });
		}
	};
	// A listener that is already there isn't added again.
	const follow = () => listen(engine.inputElement?.ownerDocument?.defaultView ?? globalThis);
	listen(globalThis);
	follow();
	engine.onInputElementChangedObservable.add(follow);
	signal.addEventListener("abort", () => engine.onInputElementChangedObservable.remove(follow), { once: true });
}
