/*
 * Checks the helpers for numbering objects, dropping duplicates and cutting arrays into chunks,
 * mostly by comparing whole results.
 */
import { NextUniqueId } from "korvale";
import { expect, test, vi } from "vitest";
import { splitArrayIntoChunks, UniqueNumber, unique } from "./tools.ts";

test("objects have numbers of their own, also in two windows that were opened in the same millisecond", async () => {
	// `Get` is the engine's own function, so calls by either name draw from one count.
	const numbers = [UniqueNumber.Get(), NextUniqueId(), UniqueNumber.Get()];
	expect(numbers.map((number) => number - numbers[0]!)).toEqual([0, 1, 2]);

	vi.spyOn(Date, "now").mockReturnValue(5_000_000_000_000);
	const random = vi.spyOn(Math, "random");
	const begin = async (value: number) => {
		random.mockReturnValue(value);
		// Without the reset, the second import would return the module already loaded, which
		// counts on instead of choosing a new start. With equal clocks, draws 0.8 apart start 800
		// apart.
		vi.resetModules();
		return (await import("../../packages/korvale/src/misc/uniqueId.ts")).NextUniqueId();
	};
	expect((await begin(0.9)) - (await begin(0.1))).toBe(800);
	vi.restoreAllMocks();
});

test("distinct elements keep their first place", () => {
	expect(unique([1, 2, 2, 3, 4, 4, 5])).toEqual([1, 2, 3, 4, 5]);
	expect(
		unique(
			[
				{ id: 1, name: "a" },
				{ id: 2, name: "b" },
				{ id: 1, name: "c" },
			],
			"id",
		).map(({ name }) => name),
	).toEqual(["a", "b"]);
});

test("the last chunk is shorter", () => {
	expect(splitArrayIntoChunks([1, 2, 3, 4, 5, 6, 7], 3)).toEqual([[1, 2, 3], [4, 5, 6], [7]]);
	expect(splitArrayIntoChunks([], 3)).toEqual([]);
});
