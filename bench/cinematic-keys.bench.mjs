// What a new key of a cinematic costs in a large scene: tree, inspector and shadows have no part in it.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { openCinematic, openScene, tabOf } from "./application/cinematics.mjs";
import { median } from "./median.mjs";

/** Runs in the page: milliseconds from the choice in the menu until the timeline shows the new key. */
async function measureNewKey(entry) {
	// The number of keys is read and the observer set up before the click, so that a key added at
	// once isn't missed. The promise resolves only when the number rises; a key that merely
	// replaced another would leave it waiting for good.
	const grid = document.querySelector('[data-testid="cinematic"] [role="grid"]');
	const count = () => grid.querySelectorAll("[data-key]").length;
	const before = count();
	const shown = new Promise((resolve) => {
		// The argument is evaluated first, so the observer is disconnected before the promise
		// resolves.
		const changes = new MutationObserver(() => count() > before && resolve(changes.disconnect()));
		changes.observe(grid, { childList: true, subtree: true });
	});
	const start = performance.now();
	entry.click();
	await shown;
	// Asking for the size forces the pending layout, so that its cost falls within the measured
	// time.
	grid.getBoundingClientRect();
	return performance.now() - start;
}

async function measureNewKeys(page) {
	const times = [];
	const { x, y } = await tabOf(page).getByTestId("ruler").boundingBox();
	for (let round = 0; round < 15; round++) {
		// Each round clicks 6 pixels further along the ruler, from 31 to 115, so that the tracker
		// stands at a new place for the new key.
		await page.mouse.click(x + 31 + round * 6, y + 5);
		await setTimeout(700);
		await page.mouse.click(x + 33, y + 60, { button: "right" });
		const entry = page.getByRole("menuitem", { name: "Add Key at Tracker Position" });
		await entry.waitFor();
		// Lets the opening of the menu finish, so that its work doesn't run into the measurement.
		await setTimeout(500);
		times.push(await entry.evaluate(measureNewKey));
		await setTimeout(300);
	}
	return median(times);
}

export default async function benchCinematicKeys(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const times = [];
	// The order matters: the report divides the second time by the first. Each size gets a fresh
	// folder and a fresh editor.
	for (const count of [10, 10_000]) {
		const folder = mkdtempSync(join(tmpdir(), "korvale-cinematic-keys-"));
		let editor;
		try {
			editor = await openScene(build, folder, count);
			const { page } = editor;
			await openCinematic(page, 5);
			times.push(await measureNewKeys(page));
		} finally {
			await editor?.end();
			rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
		}
	}
	if (process.env.KORVALE_BENCH_DETAILS) console.log({ times });
	report("adding a key in a scene of 10,000 nodes, against one of 10", times[1] / times[0], 1.3);
}
