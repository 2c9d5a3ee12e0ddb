// What a new key of a film costs in a large scene: tree, inspector and shadows have no part in it.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { measureWork, openFilm, openScene, tabOf } from "./application/films.mjs";

/**
 * Of nine values this takes the fifth smallest, and toSorted leaves the given list as it was. An
 * even count would give the upper of the middle two.
 */
const median = (values) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

/** A new key at the cursor. What the page does anyway in that time isn't counted. */
async function measureNewKeys(page, session) {
	const times = [];
	const tab = tabOf(page);
	const { x, y } = await tab.getByTestId("ruler").boundingBox();
	for (let round = 0; round < 9; round++) {
		// Each click lands six pixels further along the ruler, from 31 to 79, so the cursor stands
		// at another place for each key.
		await page.mouse.click(x + 31 + round * 6, y + 5);
		await setTimeout(1000);
		await page.mouse.click(x + 33, y + 60, { button: "right" });
		const entry = page.getByRole("menuitem", { name: "Add Key at Tracker Position" });
		await entry.waitFor();
		await setTimeout(500);
		// Idle work is taken with the menu already open and over the same 500 ms, so it can be
		// subtracted: 0.05 s with the click and 0.03 s without leave 0.02 s for the key.
		const idle = await measureWork(session, () => setTimeout(500));
		const work = await measureWork(session, async () => {
			await entry.click();
			await setTimeout(500);
		});
		times.push(work - idle);
	}
	return median(times);
}

export default async function benchFilmKeys(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const times = [];
	for (const count of [10, 10_000]) {
		const folder = mkdtempSync(join(tmpdir(), "korvale-film-keys-"));
		// Declared outside the try so that the finally block can end the editor before its folder
		// is removed. It stays undefined if opening fails.
		let editor;
		try {
			editor = await openScene(build, folder, count);
			const { page } = editor;
			const session = await page.context().newCDPSession(page);
			await session.send("Performance.enable");
			await openFilm(page, 5);
			times.push(await measureNewKeys(page, session));
		} finally {
			await editor?.end();
			rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
		}
	}
	if (process.env.KORVALE_BENCH_DETAILS) console.log({ times });
	report("adding a key in a scene of 10,000 nodes, against one of 10", times[1] / times[0], 1.3);
}
