/*
 * Draws each model in a real page before and after the conversion and compares the two pictures
 * channel by channel.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../tests/support/test-page.ts";
import type { ModelName } from "./images.page.ts";

let page: TestPage<typeof import("./images.page.ts")>;
beforeAll(async () => {
	page = await openTestPage("src/loader/left-handed/images.page.ts");
});
afterAll(() => page.close());

test.each<ModelName>(["a normal map", "a normal map with tangents", "a skin", "morph targets", "lamps"])(
	"%s looks the same once the model is left-handed",
	async (name) => {
		const [before, after] = await page.call("drawBothWays", name);
		// The first pixel stands for the background, so the model must not reach that corner.
		const background = before.slice(0, 4);
		const drawn = before.filter((value, at) => Math.abs(value - background[at % 4]!) > 8).length;
		// Keeps two empty pictures from passing as equal.
		expect(drawn).toBeGreaterThan(500);
		const changed = before.filter((value, at) => Math.abs(value - after[at]!) > 8).length;
		expect(changed / drawn).toBeLessThan(0.01);
	},
);
