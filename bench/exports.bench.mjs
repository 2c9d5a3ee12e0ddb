// What a save of a scene of 5,000 meshes exports for its game, while the user works on.
import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { findLongest, trace } from "./application/tasks.mjs";
import { median } from "./median.mjs";

/**
 * With this many meshes a save that exports the whole scene again takes far longer than one that
 * exports a single edit, and that ratio is reported below.
 */
const meshes = 5000;
const rounds = 3;
/** Notes when the console says that the project is saved: the export comes after. */
function watchPage() {
	// The page must have this watcher before the first save, because measureExport reads the time
	// that it leaves here.
	globalThis.saved = 0;
	new MutationObserver((changes) => {
		for (const node of changes.flatMap((change) => [...change.addedNodes])) {
			globalThis.saved = /^Project ".*" saved/.test(node.textContent ?? "") ? performance.now() : globalThis.saved;
		}
	}).observe(document, { subtree: true, childList: true });
}

/** How long the export after a save takes, and its longest task. */
async function measureExport(page, file) {
	const readTime = () => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
	const before = readTime();
	const { outcome, events } = await trace(page, async () => {
		await page.keyboard.press("Control+S");
		// Polls the exported file's modification time from outside the page. A missing file reads
		// as 0, so creating it ends the wait just as rewriting it does. The end is seen up to
		// about 20 ms late.
		while (readTime() === before) {
			await setTimeout(20);
		}
		return page.evaluate(() => {
			// The mark gives the end of the export on the page's clock, the same one that `saved`
			// uses, so the two can be subtracted. A message at 4000 and a mark at 4650 give 650
			// ms.
			const { name, startTime } = performance.mark("exported");
			return { from: globalThis.saved, mark: { name, startTime } };
		});
	});
	await setTimeout(2000);
	const { from, mark } = outcome;
	return { time: mark.startTime - from, ...findLongest(events, mark, from, mark.startTime) };
}

export default async function benchExports(report) {
	const build = await buildApplication();
	const folder = mkdtempSync(join(tmpdir(), "korvale-exports-"));
	try {
		const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
		await makeLargeScene(join(folder, "project"), meshes);
		const { page, end } = await openEditor(build, folder);
		try {
			await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
			await page.getByRole("button", { name: "Not now" }).click();
			await page.evaluate(watchPage);
			const file = join(folder, "project/public/scene/large.korvale");
			const first = await measureExport(page, file);
			const edits = [];
			for (let round = 0; round < rounds; round++) {
				// Another box is renamed in each round, so every later save has exactly one fresh
				// edit to export.
				await page.getByRole("treeitem", { name: /^Box/ }).nth(round).click();
				await page.getByLabel("Name", { exact: true }).first().fill(`Edited ${round}`);
				edits.push(await measureExport(page, file));
			}
			if (process.env.KORVALE_BENCH_DETAILS) console.log({ first, edits });
			// With 900 ms for the first export and 200, 250 and 400 ms after edits, this is 250 /
			// 900, about 0.28.
			report("export after one edit, of the first export", median(edits.map(({ time }) => time)) / first.time, 1 / 3);
			// The first export counts here too, so a long task in any of the four raises the
			// result.
			report("longest task in exports after a save, of 100 ms", Math.max(...[first, ...edits].map(({ worked }) => worked)) / 100, 1);
		} finally {
			await end();
		}
	} finally {
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
