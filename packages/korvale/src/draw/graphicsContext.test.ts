/*
 * Checks that `openContext` keeps waiting for a lost context that nobody released, and returns
 * that same context once the browser reports it restored.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openContext } from "./graphicsContext.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a context that the GPU has lost is waited for, however long that takes", async () => {
	let isLost = true;
	const context = { isContextLost: () => isLost, getExtension: () => null };
	const canvas = Object.assign(new EventTarget(), { getContext: () => context }) as unknown as HTMLCanvasElement; // all that is used
	const opened = openContext(canvas, {}, { antialias: false, powerPreference: "default", failIfMajorPerformanceCaveat: false });
	// Twenty times the 30 seconds after which waiting for a released context ends in an error.
	await vi.advanceTimersByTimeAsync(10 * 60_000);
	isLost = false;
	canvas.dispatchEvent(new Event("webglcontextrestored"));
	expect(await opened).toBe(context);
});
