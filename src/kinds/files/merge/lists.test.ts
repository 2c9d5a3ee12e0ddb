import { expect, test } from "vitest";
import { keepOrder } from "./merge.ts";

test.each([
	["a sorted list stays sorted", ["b", "d", "f"], ["f", "g", "a", "d", "b", "c", "e"], ["a", "b", "c", "d", "e", "f", "g"]],
	["a new one begins sorted", undefined, ["c", "a", "b"], ["a", "b", "c"]],
	["an older one is not shuffled for one new element", ["f", "b", "d"], ["f", "b", "d", "c"], ["f", "b", "c", "d"]],
	["nor for one that leaves", ["f", "b", "d"], ["d", "f"], ["f", "d"]],
])("%s", (_, stored, now, expected) => {
	expect(keepOrder({ renderList: stored }, { renderList: now }).renderList).toEqual(expected);
});
