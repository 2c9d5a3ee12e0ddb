/*
 * Pins which typed texts count as a length: a plain number or an expression gives undefined, and a
 * decimal comma becomes a point.
 */
import { expect, test, vi } from "vitest";
import { readTypedLength } from "./length.tsx";

vi.mock("desktop-shell/page", () => ({}));

test.each([
	["100", undefined],
	["2 * 50", undefined],
	["", undefined],
	["%", undefined],
	["50%", "50%"],
	["33,5 %", "33.5%"],
	["300 px", 300],
	["auto", "auto"],
])('"%s", typed as a length, is %s', (text, length) => {
	expect(readTypedLength(text)).toBe(length);
});
