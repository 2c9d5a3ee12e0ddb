/*
 * Pins down how the arguments of a console call become one line of text, including placeholders,
 * JSON, errors and events.
 */
import { expect, test } from "vitest";
import { formatConsoleArgument, formatConsoleCall } from "./console-text.ts";

// In the first row "%d" cuts 3.7 down to 3, and "now", which no placeholder takes, is appended
// after a space. Inserted text isn't searched again, so a "%d" given for "%s" stays.
test.each([
	[["%s has %d points", "Ann", 3.7, "now"], "Ann has 3 points now"],
	[["%cGame%c ready", "color: red", "", { level: 2 }], 'Game ready {"level":2}'],
	[["%o of %f%%", [1, 2], "99.5"], "[1,2] of 99.5%"],
	[["%s and %s", "one"], "one and %s"],
	[["%s", "%d", 4], "%d 4"],
	[["100%% %s"], "100%% %s"],
	[[], ""],
	[[{ x: Number.NaN, reason: new TypeError("no road") }], '{"x":"NaN","reason":"TypeError: no road"}'],
	[[5, "%s", "x"], "5 %s x"],
])("%j reads as in a browser's console", (call, text) => {
	expect(formatConsoleCall(call)).toBe(text);
});

test("an error comes with the one behind it, and an event with the address that has failed", () => {
	const cause = new RangeError("no such level");
	const error = new Error("The script has failed", { cause });
	// The two errors now point at each other, so formatting only ends if it remembers which it has
	// told.
	cause.cause = error;
	expect(formatConsoleArgument(error)).toMatch(/^Error: The script has failed\n.*\nCaused by RangeError: no such level\n/s);
	const event = new Event("error");
	Object.defineProperty(event, "target", { value: { url: "ws://localhost:2567/" } });
	expect(formatConsoleCall([event])).toBe("error ws://localhost:2567/");
});
