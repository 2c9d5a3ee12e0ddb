/*
 * Runs sendRays once for each of the two engines, each time in a page of its own, and checks the
 * brightness and image differences it returns. A machine without the engine passes with no checks.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../../../../tests/support/test-page.ts";

const engines = [
	{ engine: "WebGL", webgpu: false },
	{ engine: "WebGPU", webgpu: true },
];

test.each(engines)("rays leave a bright mesh, are cut by what stands before it, and follow every value ($engine)", async ({ webgpu }) => {
	const page = await openTestPage<typeof import("./scattering.page.ts")>("packages/korvale/src/draw/effects/scattering/scattering.page.ts");
	const seen = await page.call("sendRays", webgpu);
	// Closed before the checks, so that a failing one doesn't leave the page open.
	await page.close();
	if (!seen) {
		return; // this machine doesn't offer it
	}
	const { off, on, cut, behind, changes } = seen;
	expect(off).toEqual({ side: 0, top: 0 });
	expect(on.side).toBeGreaterThan(20);
	expect(Math.abs(on.side - on.top)).toBeLessThan(10);
	expect(cut.top).toBeLessThan(on.top * 0.7);
	expect(cut.side).toBeGreaterThan(on.side * 0.7);
	expect(behind).toEqual({ side: 0, top: 0 });
	const { nothing, ...values } = changes;
	// Exactly 0, because all values are back at what they were for the first image.
	expect(nothing).toBe(0);
	for (const [name, change] of Object.entries(values)) {
		expect(change, name).toBeGreaterThan(0.3);
	}
});
