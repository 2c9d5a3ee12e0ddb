/*
 * Checks at which distance and delay a press stops being a click. The release lies straight above
 * the press, so the distance is exactly the pixels of the row.
 */
import { expect, test } from "vitest";
import { isClick } from "./isClick.ts";

const press = { clientX: 100, clientY: 100, timeStamp: 1000 };

// At 5 pixels 300 ms still pass, but 301 fail even at 3.
test.each([
	["a still hand, however long it presses", 2, 5000, "press", true],
	["a quick hand that slips", 5, 300, "press", true],
	["a short but slow drag", 3, 301, "press", false],
	["a quick drag", 6, 100, "press", false],
	["a quick slip that the browser takes for a drag", 11, 500, "drag", true],
	["a row that is dragged to the next one", 11, 501, "drag", false],
	["a row that is thrown farther", 12, 200, "drag", false],
] as const)("tells clicks from drags: %s", (_, pixels, time, kind, expected) => {
	expect(isClick(press, { clientX: 100, clientY: 100 - pixels, timeStamp: 1000 + time }, kind)).toBe(expected);
});
