/*
 * Checks search ranking through a list of names that covers the kinds of match, and through single
 * texts with punctuation.
 */
import { expect, test } from "vitest";
import { filterByText, rankMatch } from "./text-match.ts";

/**
 * "Omesh" and "Bamesh-2" rank equally for "mesh", so they must keep this order.
 */
const names = ["Omesh", "Add Box Mesh", "meshes", "addMesh", "Mesh", "light", "Bamesh-2"];

test.each([
	["mesh", ["Mesh", "meshes", "Add Box Mesh", "addMesh", "Omesh", "Bamesh-2"]],
	["  MESH ", ["Mesh", "meshes", "Add Box Mesh", "addMesh", "Omesh", "Bamesh-2"]],
	["abm", ["Add Box Mesh"]],
	["mesh add", ["Add Box Mesh", "addMesh"]],
	["hsem", []],
	["", names],
])("%j finds the best first", (query, expected) => {
	expect(filterByText(names, query, (name) => name)).toEqual(expected);
});

test("signs of search patterns are letters like others", () => {
	expect(rankMatch("a.b (1)", "b (")).toBe(2);
	expect(rankMatch("aXb", "a.b")).toBeUndefined();
});
