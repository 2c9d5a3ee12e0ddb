// A model's first thumbnail in the assets browser, against drawing the same file in a new engine of the page.
import { cp } from "node:fs/promises";
import { join } from "node:path";
import { withBuiltPage } from "./application/with-built-page.mjs";
import { median } from "./median.mjs";

export default async function benchThumbnails(report) {
	await withBuiltPage("thumbnails", { width: 400, height: 400 }, async (page, folder) => {
		await cp("packages/korvale-loaders/src/fixtures/box-textured.glb", join(folder, "models/box.glb"));
		await page.waitForFunction(() => window.measureThumbnail);
		const times = [];
		for (let round = 0; round < 7; round++) {
			times.push(await page.evaluate(() => window.measureThumbnail("/models/box.glb")));
		}
		report("a first thumbnail", median(times.map(({ page, thumbnail }) => thumbnail / page)), 2);
	});
}
