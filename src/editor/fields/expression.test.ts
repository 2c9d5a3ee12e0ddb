/*
 * Checks readNumber against a table of typed texts: whole expressions, texts that only begin with
 * a number, other ways of writing numbers, and texts without any.
 */
import { expect, test } from "vitest";
import { readNumber } from "./expression.ts";

test.each([
	["2 + 4", 6],
	["-2^2", -4],
	["2^-1", 0.5],
	["2 ** 3 ** 2", 512],
	["10 - 2 - 3", 5],
	["7 % 4 * 2", 6],
	["(1 + 2) * -(3 - 5)", 6],
	["360/7", 360 / 7],
	[" .5 + 1.5e1 ", 15.5],
	["2*pi", 2 * Math.PI],
	["1,5 * 2 + ,5", 3.5],
	// No expression, but it begins with a number.
	["12 cm", 12],
	["2 +", 2],
	["1/0", 1],
	["3(4)", 3],
	["1.2.3", 1.2],
	["1,5 cm", 1.5],
	["-5 abc", -5],
	// As written elsewhere.
	["１２ * 2", 24],
	["١٢", 12],
	["1'500", 1500],
	["1\u202f500\u202f000", 1_500_000],
	["1.500,5", 1500.5],
	["1,500.5 + 1", 1501.5],
	["1,500", 1.5],
	["1 500", 1],
	// Neither.
	["abc", Number.NaN],
	["", Number.NaN],
	["window.close()", Number.NaN],
	["(", Number.NaN],
	["1e400", Number.NaN],
	["Infinity", Number.NaN],
])("%j is %d", (text, value) => {
	const read = readNumber(text);
	// Rounding both sides to 14 digits hides floating-point noise.
	expect(Number.isNaN(read) ? read : Number(read.toPrecision(14))).toBe(Number.isNaN(value) ? value : Number(value.toPrecision(14)));
});

// The nested calls exhaust the stack; tryExpression catches that too, and parseFloat finds no
// number.
test("deep nesting fails quietly", () => {
	expect(readNumber("(".repeat(100_000))).toBeNaN();
});
