/*
 * Checks both ways in which a rest of the keys ends: a pointer press, or one second on a faked
 * clock.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { areKeysResting, restKeys } from "./resting-keys.ts";

test("keys rest until the next press, and never for longer than a second", () => {
	vi.stubGlobal("window", new EventTarget());
	vi.useFakeTimers({ toFake: ["performance"] });
	onTestFinished(() => {
		vi.useRealTimers();
		vi.unstubAllGlobals();
	});
	expect(areKeysResting()).toBe(false);
	restKeys();
	expect(areKeysResting()).toBe(true);
	window.dispatchEvent(new Event("pointerdown"));
	expect(areKeysResting()).toBe(false);
	restKeys();
	vi.advanceTimersByTime(1000);
	// At exactly 1000 ms the rest is over, as the comparison is strict.
	expect(areKeysResting()).toBe(false);
});
