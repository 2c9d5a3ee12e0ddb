/*
 * Checks the check and the repair of file names against each other: what isPlainName refuses,
 * toFileName must turn into something that it accepts.
 */
import { expect, test } from "vitest";
import { isPlainName, toFileName } from "./file-name.ts";

test.each(["aux", "con.scene", "a:b", "why?", "end.", "end ", ".hidden", "../out", "a\\b", "tab\t"])(
	"%j, which some system refuses, is no name for a file; one made from it is",
	(name) => {
		expect(isPlainName(name)).toBe(false);
		// For example, "aux" becomes "_aux" and "../out" becomes "__out".
		expect(isPlainName(toFileName(name))).toBe(true);
	},
);

test.each(["Wood (2).png", "auxiliary", "Ä & é", "v1.0"])("%j is a name on every system", (name) => {
	expect(isPlainName(name)).toBe(true);
});
