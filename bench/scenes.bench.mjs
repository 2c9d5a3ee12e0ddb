// Opens and saves a scene of 5,000 mesh files in the application, against reading and parsing the same files in Node.
import { mkdtempSync, rmSync } from "node:fs";
import { readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { findLongest, trace } from "./application/tasks.mjs";
import { median } from "./median.mjs";

const meshes = 5000;
const rounds = 3;
async function readInNode(scenePath) {
	const start = performance.now();
	const entries = await readdir(scenePath, { recursive: true, withFileTypes: true });
	const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
	// Reads all files at once and parses only the JSON ones; the rest are just read.
	await Promise.all(files.map(async (file) => (file.endsWith(".json") ? JSON.parse(await readFile(file, "utf8")) : readFile(file))));
	return performance.now() - start;
}

/** In the page, before anything else: notes when lines appear on the console, and the steps of the bar. */
function watchPage() {
	// `measure` reads this object through the global, while the observer below holds it directly.
	// Both must keep looking at the same object.
	const seen = { lines: [], bars: new Set() };
	globalThis.seen = seen;
	new MutationObserver((changes) => {
		const bar = document.querySelector('[role="progressbar"] > *');
		if (bar) {
			// A set keeps each position of the bar once, so its size tells how many different
			// steps were shown, however often the style was written.
			seen.bars.add(bar.style.transform);
		}
		for (const node of changes.flatMap((change) => [...change.addedNodes])) {
			const text = node.textContent ?? "";
			// Only lines with these beginnings are kept. A job measured by another line needs its
			// beginning added here, or the wait for it runs into the timeout.
			if (/^(Loading scene|Scene loaded|Saving project|Project ".*" saved)/.test(text)) {
				seen.lines.push({ text, time: performance.now() });
			}
		}
	}).observe(document, { subtree: true, childList: true, attributes: true, attributeFilter: ["style"] });
}

/** Starts a job, waits for the line that ends it, and answers how long it took, and its longest task. */
async function measure(page, start, first, last) {
	const { outcome, events } = await trace(page, async () => {
		await start();
		// During a reload the new page may not have its `seen` yet, hence the optional access: the
		// wait then simply asks again.
		await page.waitForFunction((last) => globalThis.seen?.lines.some(({ text }) => text.startsWith(last)), last, {
			timeout: 120_000,
			polling: 100,
		});
		return page.evaluate(
			([first, last]) => {
				const { lines, bars } = globalThis.seen;
				// The mark carries a time on the page's clock, the same clock as `from` and `end`,
				// and goes to `findLongest` together with the events of the trace.
				const { name, startTime } = performance.mark(`measured ${last}`);
				// Takes the first line that opens the job and the last one that ends it, so
				// repeated lines widen the span and never cut it short.
				const from = lines.find(({ text }) => text.startsWith(first)).time;
				const end = lines.findLast(({ text }) => text.startsWith(last)).time;
				// Empties the fields and keeps the object, because the observer goes on writing to
				// it. If old lines stayed, the next save would find its last line at once and end
				// before it began.
				Object.assign(globalThis.seen, { lines: [], bars: new Set() });
				return { from, end, steps: bars.size, mark: { name, startTime } };
			},
			[first, last],
		);
	});
	const { from, end, steps, mark } = outcome;
	return { time: end - from, steps, ...findLongest(events, mark, from, end) };
}

async function save(page) {
	// "Project " can't match the line that starts the save: the comparison is case-sensitive and
	// looks at the beginning, where that line has "Saving project".
	const outcome = await measure(page, () => page.keyboard.press("Control+S"), "Saving project", "Project ");
	// The thumbnail for the dashboard comes after; another save would be refused until then.
	await setTimeout(2500);
	return outcome;
}

export default async function benchScenes(report) {
	const build = await buildApplication();
	const folder = mkdtempSync(join(tmpdir(), "korvale-scenes-"));
	const scenePath = join(folder, "project/assets/large.scene");
	try {
		const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
		await makeLargeScene(join(folder, "project"), meshes);
		const { page, end } = await openEditor(build, folder);
		try {
			await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
			// An init script runs from the next navigation on, so the load that has just ended
			// isn't watched and the first reload below is.
			await page.addInitScript(watchPage);
			const loads = [];
			for (let round = 0; round < rounds; round++) {
				// Read anew before each load, so that each load is divided by a reference taken at
				// nearly the same time.
				const reference = await readInNode(scenePath);
				loads.push({ reference, ...(await measure(page, () => page.reload(), "Loading scene", "Scene loaded")) });
			}
			await page.getByRole("button", { name: "Not now" }).click();
			await setTimeout(1000);

			// A folder without files is what the first save of a scene finds.
			for (const name of await readdir(scenePath)) {
				// Removes what the scene's folder holds but not the folder itself, so the save
				// that follows has every file to write.
				await rm(join(scenePath, name), { recursive: true });
			}
			const first = await save(page);
			const edits = [];
			for (let round = 0; round < rounds; round++) {
				await page.getByRole("treeitem", { name: /^Box/ }).nth(round).click();
				// Each round gives a name that no earlier round gave, so that every save has one
				// change to write.
				await page.getByLabel("Name", { exact: true }).first().fill(`Edited ${round}`);
				edits.push(await save(page));
			}
			if (process.env.KORVALE_BENCH_DETAILS) console.log({ loads, first, edits });
			// The ratio is formed per round before the median is taken: a load of 6 s beside a
			// reference of 2 s counts as 3.
			report("loading 5,000 meshes", median(loads.map(({ time, reference }) => time / reference)), 3);
			report("save after one edit, of the first save", median(edits.map(({ time }) => time)) / first.time, 0.1);
			// The worst task of any load or save counts, not a median: one of 80 ms gives 0.8.
			report("longest task in loads and saves, of 100 ms", Math.max(...[...loads, first, ...edits].map(({ worked }) => worked)) / 100, 1);
		} finally {
			await end();
		}
	} finally {
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
