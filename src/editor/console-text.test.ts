import { expect, test } from "vitest";
import { formatConsoleCall } from "./console-text.ts";

test.each([
	[["%s has %d points", "Ann", 3.7, "now"], "Ann has 3 points now"],
	[["%cGame%c ready", "color: red", "", { level: 2 }], 'Game ready {"level":2}'],
	[["%o of %f%%", [1, 2], "99.5"], "[1,2] of 99.5%"],
	[["%s and %s", "one"], "one and %s"],
	[["%s", "%d", 4], "%d 4"],
	[["100%% %s"], "100%% %s"],
	[[], ""],
	[[5, "%s", "x"], "5 %s x"],
])("%j reads as in a browser's console", (call, text) => {
	expect(formatConsoleCall(call)).toBe(text);
});
