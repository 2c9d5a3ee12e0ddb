/*
 * Lets the page edit a key of each type of value and compares the fields it found with the
 * expected ones.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

let page: TestPage<typeof import("./keys.page.tsx")>;

beforeAll(async () => {
	page = await openTestPage("src/editor/layout/animation/keys.page.tsx");
});
afterAll(() => page.close());

/**
 * Without a field, as for Vector2 and Quaternion, only the frame and the two tangent switches
 * remain; with "number" there are six entries.
 */
const withTangents = (field?: string) => [
	"frame (number)",
	...(field ? [`value (${field})`] : []),
	...["inTangent", "outTangent"].flatMap((name) => [`${name} (switch)`, ...(field ? [`${name} (${field})`] : [])]),
];

test("a key has the fields of its type of value, and the scene follows each edit, its undo and its redo", async () => {
	const { fields, faults } = await page.call("editEveryKey");
	expect(faults).toEqual([]);
	expect(fields).toEqual({
		Number: withTangents("number"),
		Vector2: withTangents(),
		Vector3: withTangents("vector"),
		Quaternion: withTangents(),
		Color3: withTangents("color"),
		Color4: withTangents("color"),
	});
});
