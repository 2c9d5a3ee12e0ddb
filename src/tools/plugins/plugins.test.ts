/*
 * Checks the order that `sortAlphabetically` gives to plain strings and to objects sorted by a
 * property.
 */
import { expect, test } from "vitest";
import { sortAlphabetically } from "./index.ts";

test("sorting ignores case, not the locale's letters, and keeps equals in order", () => {
	expect(sortAlphabetically(["banana", "Éclair", "Apple", "apple", "cherry", "_x"])).toEqual([
		"Apple",
		"apple",
		"banana",
		"cherry",
		"_x",
		"Éclair",
	]);
	// The identity check proves that the caller's own array is sorted.
	const named = [{ name: "b" }, { name: "A" }];
	expect(sortAlphabetically(named, "name")).toBe(named);
	expect(named[0]).toEqual({ name: "A" });
});
