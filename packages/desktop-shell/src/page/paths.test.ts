/*
 * Checks the path functions on plain strings, with no file system involved.
 */
import { expect, test } from "vitest";
import { basename, dirname, extname, isAbsolute, isInside, join, normalize, relative } from "./paths.ts";

// The calls run while the table is built; the test itself only compares their finished results.
test.each([
	[join("/a/b", "../c", "./d.txt"), "/a/c/d.txt"],
	[join("C:/a", "b\\c"), "C:/a/b/c"],
	[join("assets", "..", "..", "x"), "../x"],
	[normalize("/a/b\\c/"), "/a/b\\c"],
	[normalize("/../.."), "/"],
	[isAbsolute("D:\\Downloads"), true],
	[dirname("/a"), "/"],
	[dirname("/a/b/"), "/a"],
	[dirname("C:/a"), "C:/"],
	[basename("/a/b.scene/"), "b.scene"],
	[basename("/a/b.scene", ".scene"), "b"],
	[extname("/a.b/c"), ""],
	[extname("/a/.env"), ""],
	[extname("/a/x.sky.env"), ".env"],
	[relative("/a/b", "/a/c/d"), "../c/d"],
	[relative("/a", "/a"), ""],
])("%s", (result, expected) => {
	expect(result).toBe(expected);
});

test("a path lies inside a root only below it", () => {
	// `..a` is an ordinary name, `/p/../a` leads out to `/a`, and `/pa` merely starts with the
	// same letters.
	const paths = ["/p", "/p/", "/p/a", "/p/..a", "/p/../a", "/pa"];
	expect(paths.map((path) => isInside("/p", path))).toEqual([false, false, true, true, false, false]);
});
