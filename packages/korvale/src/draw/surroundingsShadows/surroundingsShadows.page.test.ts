import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

const engines = [
	{ engine: "WebGL", webgpu: false },
	{ engine: "WebGPU", webgpu: true },
];

test.each(engines)("a box throws its shadow away from the bright side of the surroundings ($engine)", async ({ webgpu }) => {
	const page = await openTestPage<typeof import("./surroundingsShadows.page.ts")>(
		"packages/korvale/src/draw/surroundingsShadows/surroundingsShadows.page.ts",
	);
	const seen = await page.call("castShadows", webgpu);
	await page.close();
	if (!seen) {
		return; // this machine doesn't offer it
	}
	const { plain, shaded, turned, moved, hidden, faint, elsewhere, off } = seen;
	expect(shaded.left).toBeLessThan(plain.left * 0.6);
	expect(shaded.right).toBeGreaterThan(plain.right * 0.95);
	expect(turned.right).toBeLessThan(plain.right * 0.6);
	expect(turned.left).toBeGreaterThan(plain.left * 0.95);
	expect(moved.left).toBeGreaterThan(plain.left * 0.95);
	expect(hidden).toEqual(plain);
	expect(faint.left).toBeGreaterThan(shaded.left);
	expect(faint.left).toBeLessThan(plain.left);
	expect(elsewhere).toEqual(plain);
	expect(off).toEqual(plain);
});
