import { expect, test } from "vitest";
import packageFile from "../package.json";
// @ts-expect-error: scripts have no types
import { isVersionInRange } from "./install.mjs";

test.each([
	["18.19.1", false],
	["20.12.0", false],
	["20.18.3", false],
	["20.19.0", true],
	["21.7.3", false],
	["22.11.0", false],
	["22.12.0", true],
	["24.0.1", true],
])("Node.js %s can install the packages: %s", (version, isEnough) => {
	expect(isVersionInRange(version, packageFile.engines.node)).toBe(isEnough);
});
