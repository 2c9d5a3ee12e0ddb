/*
 * Checks that text is collected in order through nested elements and arrays, with numbers as
 * digits, while undefined and booleans add nothing.
 */
import { expect, test } from "vitest";
import { readElementText } from "./element-text.ts";

test.each([
	["plain", "plain"],
	[42, "42"],
	[undefined, ""],
	[true, ""],
	[
		<p key="a">
			<b>[UNCAUGHT ERROR] </b>x is not a function
		</p>,
		"[UNCAUGHT ERROR] x is not a function",
	],
	[[<i key="a">one</i>, " and ", 2], "one and 2"],
])("an element's text %#", (element, text) => {
	expect(readElementText(element)).toBe(text);
});
