import { NextUniqueId } from "korvale";
import { expect, test, vi } from "vitest";
import { splitArrayIntoChunks, UniqueNumber, unique } from "./tools.ts";

test("numbers keep growing within one millisecond and when the clock steps back, and the engine gives none of them", () => {
	const clock = vi.spyOn(Date, "now");
	const numbers = [5_000_000_000_000, 5_000_000_000_000, 4_000_000_000_000, 6_000_000_000_000].flatMap((now) => {
		clock.mockReturnValue(now);
		return [UniqueNumber.Get(), NextUniqueId()];
	});
	clock.mockRestore();
	expect(numbers.map((number) => number - 5_000_000_000_000)).toEqual([0, 1, 2, 3, 4, 5, 1_000_000_000_000, 1_000_000_000_001]);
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
