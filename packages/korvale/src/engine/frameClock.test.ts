/*
 * Drives a FrameClock by hand, with a stubbed document and stubbed animation frames, so the rule
 * for hidden pages is tested without a browser.
 */
import { afterEach, expect, test, vi } from "vitest";
import { FrameClock } from "./frameClock.ts";

afterEach(() => void vi.unstubAllGlobals());

test("a game that rests while its page is hidden gets no frames there, even if the browser asks for some", () => {
	const page = { hidden: true, addEventListener() {}, removeEventListener() {} };
	const requests: (() => void)[] = [];
	vi.stubGlobal("document", page);
	vi.stubGlobal("requestAnimationFrame", (callback: () => void) => requests.push(callback));
	vi.stubGlobal("cancelAnimationFrame", () => {});
	const onFrame = vi.fn();
	const clock = new FrameClock(onFrame, () => false);
	clock.start();
	// Each tick requests its successor before anything else, so this pop leaves one callback for
	// the next.
	requests.pop()!();
	expect(onFrame).not.toHaveBeenCalled();
	page.hidden = false;
	requests.pop()!();
	expect(onFrame).toHaveBeenCalledOnce();
	clock.stop();
});
