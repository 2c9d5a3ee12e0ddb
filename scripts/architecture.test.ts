/*
 * Checks that the paths in backticks in ARCHITECTURE.md exist, seen from the working directory or
 * from the engine's draw folder.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

test("ARCHITECTURE.md leads to places that are there", () => {
	const roots = ["", "packages/korvale/src/draw"];
	const words = [...readFileSync("ARCHITECTURE.md", "utf8").matchAll(/`([\w./-]+)`/g)].map(([, word]) => word!);
	const places = words.filter((word) => /^\w.*\/.*\w$|^\w+\.ts$/.test(word));
	// Without this, a pattern that finds nothing would pass.
	expect(places.length).toBeGreaterThan(30);
	expect(places.filter((place) => !roots.some((root) => existsSync(join(root, place))))).toEqual([]);
});
