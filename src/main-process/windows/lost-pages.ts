import type { ShellWindow } from "desktop-shell/main";
import type { PageFate } from "../../tools/messages.ts";

/** Milliseconds. If a page crashes sooner, it would probably go on crashing. A large scene can take minutes until it has used up the memory. */
const minLifetime = 300_000;

/** What the next page is to be told, for windows that are being reloaded after a crash. */
const coming = new WeakMap<ShellWindow, PageFate>();
const resting = new WeakSet<ShellWindow>();

/** A crashed page is reloaded, with what was saved. If it soon crashes again, the window says so, and waits for the user. */
export function reviveLostPages(window: ShellWindow): void {
	let lastDeath = Number.NEGATIVE_INFINITY;
	window.on("crashed", () => {
		if (resting.has(window) || coming.get(window) === "rests") {
			return; // even the page that says so has crashed
		}
		coming.set(window, Date.now() - lastDeath < minLifetime ? "rests" : "was revived");
		lastDeath = Date.now();
		void window.reload();
	});
}

/** Each page asks for this when it starts. */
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
