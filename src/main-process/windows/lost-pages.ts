import type { ShellWindow } from "desktop-shell/main";
import type { PageFate } from "../../tools/page-fate.ts";

/** In milliseconds. Whatever kills a page sooner would go on doing so. */
const shortestLife = 60_000;

/**
 * A page that has died is loaded anew, with what its files hold. When that one dies soon, too, the window says so, and waits for
 * its user.
 */
export function reviveLostPages(window: ShellWindow): void {
	let lastDeath = Number.NEGATIVE_INFINITY;
	let fate: PageFate | null = null;
	let next: PageFate | null = null;
	window.on("loaded", () => {
		[fate, next] = [next, null];
	});
	window.on("crashed", () => {
		if (fate === "rests" || next === "rests") {
			return; // it did nothing but wait, so that nothing can be done for it
		}
		next = Date.now() - lastDeath < shortestLife ? "rests" : "was revived";
		lastDeath = Date.now();
		void window.reload(next);
	});
}
