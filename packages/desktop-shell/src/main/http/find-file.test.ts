/*
 * Checks which paths a URL target may stand for, in the order in which they are to be tried.
 */
import { expect, test } from "vitest";
import { candidatePaths } from "./find-file.ts";

// "/a%2520b.png" is decoded once to "/a%20b.png" and again to "/a b.png", so both are listed, the
// more literal first.
test.each([
	["/a/b.png", ["/a/b.png"]],
	["/a/b%20c.png?x=1", ["/a/b c.png?x=1", "/a/b c.png"]],
	["/a/what%3F.png?x=/1", ["/a/what?.png?x=/1", "/a/what?.png", "/a/what"]],
	["/a/50%25%20.png", ["/a/50% .png"]],
	["/a%2520b.png", ["/a%20b.png", "/a b.png"]],
	["/a%ff%", ["/a%ff%"]],
	["/a%00b", []],
])("%s may mean %j", (target, paths) => {
	expect([...candidatePaths(target)]).toEqual(paths);
});
