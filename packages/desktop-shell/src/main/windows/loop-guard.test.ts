import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { LoopGuard } from "./loop-guard.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A page whose script goes on until it is ended. */
function openPage({ isLooping, isWaiting = false }: { isLooping: boolean; isWaiting?: boolean }) {
	const ended = vi.fn();
	let answer = () => {};
	const window = {
		isWaiting,
		command(method: string) {
			if (method === "Runtime.terminateExecution") {
				isLooping = false;
				answer();
			}
			return isLooping ? new Promise<void>((resolve) => (answer = resolve)) : Promise.resolve();
		},
	};
	return { guard: new LoopGuard(window, ended), ended };
}

test.each([
	["a loop without end is ended, once", { isLooping: true }, 1],
	["a page that answers goes on", { isLooping: false }, 0],
	["a page that has asked its user something may take its time", { isLooping: true, isWaiting: true }, 0],
])("%s", async (_, page, times) => {
	const { guard, ended } = openPage(page);
	await vi.advanceTimersByTimeAsync(60_000);
	expect(ended).toHaveBeenCalledTimes(times);
	guard.end();
	expect(vi.getTimerCount()).toBe(0);
});
