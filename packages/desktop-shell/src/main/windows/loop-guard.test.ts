import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { LoopGuard } from "./loop-guard.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A page whose script goes on until it is ended, and runs again for each frame until the page stops it. */
function openPage({ isLooping, isWaiting = false }: { isLooping: boolean; isWaiting?: boolean }) {
	const ended = vi.fn();
	const isHeld: (() => void)[] = [];
	const window = {
		isWaiting,
		async command(method: string, { expression }: { expression?: string } = {}) {
			if (method === "Runtime.terminateExecution") {
				// All that was asked meanwhile comes before the next frame.
				setTimeout(() => {
					for (const goOn of isHeld.splice(0)) {
						goOn();
					}
				});
				return;
			}
			if (isLooping) {
				await new Promise<void>((resolve) => isHeld.push(resolve));
			}
			if (expression !== "0") {
				isLooping = false;
				ended();
			}
		},
	};
	return { guard: new LoopGuard(window, 15), ended };
}

test.each([
	["a loop without end is ended after one patience", { isLooping: true }, 1],
	["a page that answers goes on", { isLooping: false }, 0],
	["a page that has asked its user something may take its time", { isLooping: true, isWaiting: true }, 0],
])("%s", async (_, page, times) => {
	const { guard, ended } = openPage(page);
	await vi.advanceTimersByTimeAsync(17_000);
	expect(ended).toHaveBeenCalledTimes(times);
	await vi.advanceTimersByTimeAsync(60_000);
	expect(ended).toHaveBeenCalledTimes(times);
	guard.end();
	expect(vi.getTimerCount()).toBe(0);
});
