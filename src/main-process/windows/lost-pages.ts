import type { ShellWindow } from "desktop-shell/main";
import type { PageFate } from "../../tools/messages.ts";

/** In milliseconds. Whatever kills a page sooner would go on doing so. */
const minLifetime = 60_000;

/** Of pages that are being loaded to replace dead ones. */
const coming = new WeakMap<ShellWindow, PageFate>();
const resting = new WeakSet<ShellWindow>();

/**
 * A page that has died is loaded anew, with what its files hold. When that one dies soon, too, the window says so, and waits for
 * its user.
 */
export function reviveLostPages(window: ShellWindow): void {
	let lastDeath = Number.NEGATIVE_INFINITY;
	window.on("crashed", () => {
		if (resting.has(window) || coming.get(window) === "rests") {
			return; // not even that is possible
		}
		coming.set(window, Date.now() - lastDeath < minLifetime ? "rests" : "was revived");
		lastDeath = Date.now();
		void window.reload();
	});
}

/** Each page asks for it at its start. */
export function takePageFate(window: ShellWindow): PageFate | null {
	const fate = coming.get(window) ?? null;
	coming.delete(window);
	if (fate === "rests") {
		resting.add(window);
	} else {
		resting.delete(window);
	}
	return fate;
}
