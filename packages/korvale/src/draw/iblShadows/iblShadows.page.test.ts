/*
 * Compares the brightness at both sides of the box that `castShadows` measures after each change
 * of the scene.
 */
import { expect } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

type Shadows = typeof import("./iblShadows.page.ts");

describeImages<Shadows>("packages/korvale/src/draw/iblShadows/iblShadows.page.ts", ({ call, imageTest }) => {
	imageTest("a box throws its shadow away from the bright side of the environment", async () => {
		const { plain, shaded, turned, moved, hidden, faint, elsewhere, off } = await call("castShadows");
		// A shaded side must lose more than 40 % and an open one less than 5 %: from 200, that is
		// below 120 and above 190.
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
});
