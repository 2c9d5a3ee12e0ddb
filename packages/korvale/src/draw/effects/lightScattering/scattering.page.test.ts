/*
 * Has the page module draw the scene through sendRays and holds the limits for what comes back:
 * brightness at two spots and image differences.
 */
import { expect } from "vitest";
import { describeImages } from "../../../../../../tests/support/image-page.ts";

type Scattering = typeof import("./scattering.page.ts");

describeImages<Scattering>("packages/korvale/src/draw/effects/lightScattering/scattering.page.ts", ({ call, imageTest }) => {
	imageTest("rays leave a bright mesh, are cut by what stands before it, and follow every value", async () => {
		const { off, on, cut, behind, changes } = await call("sendRays");
		expect(off).toEqual({ side: 0, top: 0 });
		expect(on.side).toBeGreaterThan(20);
		expect(Math.abs(on.side - on.top)).toBeLessThan(10);
		expect(cut.top).toBeLessThan(on.top * 0.7);
		expect(cut.side).toBeGreaterThan(on.side * 0.7);
		expect(behind).toEqual({ side: 0, top: 0 });
		// The entry "nothing" was taken with every value put back, so it must be exactly 0 and has
		// to leave the list before the loop.
		const { nothing, ...values } = changes;
		expect(nothing).toBe(0);
		for (const [name, change] of Object.entries(values)) {
			expect(change, name).toBeGreaterThan(0.3);
		}
	});
});
