import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { LoopGuard } from "./loop-guard.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A page whose script goes on until it is ended, and runs again for each frame until the page stops it. */
function openPage({ isLooping, isWaiting = false, used = 0 }: { isLooping: boolean; isWaiting?: boolean; used?: number }) {
	const ended = vi.fn();
	const terminate = vi.fn();
	const isHeld: (() => void)[] = [];
	let hasBegun = false;
	const window = {
		isWaiting,
		async command(method: string, { expression }: { expression?: string } = {}) {
			if (method.startsWith("Performance.")) {
				return { metrics: [{ name: "JSHeapUsedSize", value: used }] };
			}
			if (method === "Runtime.terminateExecution") {
				terminate();
				// All that was asked meanwhile comes before the next frame.
				setTimeout(() => {
					for (const goOn of isHeld.splice(0)) {
						goOn();
					}
				}, 1000);
				return undefined;
			}
			if (isLooping && hasBegun) {
				await new Promise<void>((resolve) => isHeld.push(resolve));
			}
			if (expression?.startsWith("self.")) {
				isLooping = false;
				ended();
			}
			hasBegun = true;
			return { result: { value: 4000 } };
		},
	};
	return { guard: new LoopGuard(window, 15), ended, terminate };
}

test.each([
	["a loop without end is ended after one patience", { isLooping: true }, 1],
	["a page that answers goes on", { isLooping: false }, 0],
	["a page that has asked its user something may take its time", { isLooping: true, isWaiting: true }, 0],
])("%s", async (_, page, times) => {
	const { guard, ended, terminate } = openPage(page);
	await vi.advanceTimersByTimeAsync(17_000);
	expect(ended).toHaveBeenCalledTimes(times);
	await vi.advanceTimersByTimeAsync(60_000);
	expect(ended).toHaveBeenCalledTimes(times);
	expect(terminate).toHaveBeenCalledTimes(times);
	guard.end();
	expect(vi.getTimerCount()).toBe(0);
});

test.each([
	["a loop that fills the memory is ended before the page goes", 3500, 1],
	["a loop that needs some memory may take its time", 2000, 0],
])("%s", async (_, used, times) => {
	const { guard, ended } = openPage({ isLooping: true, used });
	await vi.advanceTimersByTimeAsync(5000);
	expect(ended).toHaveBeenCalledTimes(times);
	guard.end();
});
