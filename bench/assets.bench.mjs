// The assets browser on folders with thousands of files, and on a project with thousands of folders.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { trace } from "./application/tasks.mjs";
import { median } from "./median.mjs";

const rounds = 15;
/** In milliseconds. A finger is seldom quicker. */
const pressLength = 60;
/**
 * The files are empty and named "file 0.txt" up to `count` - 1. `use` in the page builds the same
 * names, so both must change together.
 */
function writeFiles(folder, count) {
	mkdirSync(folder, { recursive: true });
	for (let index = 0; index < count; index++) {
		writeFileSync(join(folder, `file ${index}.txt`), "");
	}
}

/**
 * The yardstick for a refresh: it reads one folder at a time and does nothing but count. The
 * folder it starts from is not included, so one that holds a folder with another inside gives 2.
 */
async function walkFolders(folder) {
	let count = 0;
	for (const entry of await readdir(folder, { withFileTypes: true })) {
		if (entry.isDirectory()) {
			count += 1 + (await walkFolders(join(folder, entry.name)));
		}
	}
	return count;
}

/**
 * Milliseconds of CPU time. Whole tasks would include the browser's work for programs that watch it from outside: it hands every
 * message of the page to them.
 */
function findLongestScript(events) {
	// Starts at the latest mark named "refresh", which `measure.refresh` sets. Scripts are counted
	// from there to the end of the trace. Where an event lacks CPU time, its whole duration stands
	// in, and microseconds become milliseconds at the end.
	const { pid, tid, ts } = events.findLast(({ cat, name }) => cat === "blink.user_timing" && name === "refresh");
	const scripts = events.filter((event) => event.name === "FunctionCall" && event.pid === pid && event.tid === tid && event.ts >= ts);
	return scripts.reduce((longest, { dur, tdur = dur }) => Math.max(longest, tdur), 0) / 1000;
}

/** Runs in the page. React keeps its components in a tree; the editor's root is the first with a layout. */
function preparePage() {
	const main = document.getElementById("korvale-editor-main-div");
	const key = Object.keys(main).find((name) => name.startsWith("__reactContainer"));
	for (let fiber = main[key]; fiber; fiber = fiber.child) {
		if (fiber.stateNode?.layout) {
			globalThis.layout = fiber.stateNode.layout;
			break;
		}
	}
	layout.preview.setRenderScene(false);
	// Asks the document anew at each call, as the cells change while the page draws.
	const cells = () => document.querySelectorAll('[data-testid="assets-browser"] [role=option]');
	// Looks once a frame and has no limit of its own.
	const until = async (isDone) => {
		while (!isDone()) {
			await new Promise(requestAnimationFrame);
		}
	};
	globalThis.measure = {
		/** Resolves with the milliseconds from the click on a folder to its first cells. */
		async open(folder) {
			// Listens on the document in the capture phase, so the time is taken before handlers
			// further down have begun their work.
			const clicked = new Promise((resolve) =>
				document.addEventListener("click", () => resolve(performance.now()), { capture: true, once: true }),
			);
			const shown = new Promise((resolve) => {
				const observer = new MutationObserver(() => {
					// The slashes on both sides keep the name from matching a part of another. As
					// long as there is no cell, the comparison is simply not true.
					if (cells()[0]?.dataset.selectableKey.includes(`/${folder}/`)) {
						observer.disconnect();
						resolve(performance.now());
					}
				});
				observer.observe(document.querySelector('[data-testid="assets-browser"]'), { childList: true, subtree: true });
			});
			// Both promises listen from the moment of the call, which therefore has to come before
			// the click.
			return (await shown) - (await clicked);
		},
		/** Milliseconds until the cells after a letter in the search, and a selected one, are there. */
		async search() {
			const { assets } = layout;
			await assets.refreshItems();
			// Nobody types before they see the files.
			await new Promise(requestIdleCallback);
			const start = performance.now();
			// The callback comes once React has applied the search, so the cells are those of the
			// result.
			await new Promise((resolve) => assets.setState({ gridSearch: "7" }, resolve));
			const found = performance.now();
			// The third cell needs at least three results. Even the folder of 100 files has 19
			// names with a 7.
			cells()[2].click();
			await until(() => cells()[2].ariaSelected === "true");
			return [found - start, performance.now() - found];
		},
		async refresh() {
			// One mark does two jobs: it starts the clock here, and `findLongestScript` looks for
			// it in the trace.
			const { startTime } = performance.mark("refresh");
			await layout.assets.refresh();
			return performance.now() - startTime;
		},
		/** Every object of the scene names a file of the folder. */
		use(folder, count) {
			for (const [index, mesh] of layout.preview.scene.meshes.entries()) {
				// The rest of the metadata is kept, and a second call replaces the first one's
				// picture. With 5,000 objects and 20 files, each file is named 250 times.
				mesh.metadata = { ...mesh.metadata, picture: `assets/${folder}/file ${index % count}.txt` };
			}
		},
		async move(from, to) {
			const { assets } = layout;
			const path = (name) => `${assets.projectFolder}/assets/${name}`;
			// The move takes what is selected, so the folder is selected first, and the pause lets
			// that state be applied before the clock starts.
			assets.setState({ selectedKeys: [path(from)] });
			await new Promise((resolve) => setTimeout(resolve, 100));
			const start = performance.now();
			await assets.handleMoveSelectedFilesTo(path(to));
			return performance.now() - start;
		},
	};
}

export default async function benchAssets(report) {
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-assets-"));
	const project = join(folder, "project");
	try {
		const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
		await makeLargeScene(project, 5000);
		// Names with a slash make nested folders. "to" gets a file because the target of the moves
		// has to exist.
		for (const [name, count] of Object.entries({ few: 100, many: 5000, "from/small": 20, "from/large": 2000, to: 1 })) {
			writeFiles(join(project, "assets", name), count);
		}
		const { page, end } = await openEditor(build, folder);
		try {
			await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
			await page.getByRole("button", { name: "Not now" }).click();
			await page.evaluate(preparePage);

			const rowOf = (name) => page.getByTestId("assets-tree").getByRole("treeitem", { name, exact: true });
			await rowOf("assets").getByRole("button", { name: "Expand" }).click();
			const times = { few: [], many: [] };
			for (let round = 0; round < rounds; round++) {
				for (const name of ["few", "many"]) {
					// Not awaited here: it resolves only after the click below, so waiting for it
					// now would never end.
					const opened = page.evaluate((name) => globalThis.measure.open(name), name);
					await rowOf(name).click({ delay: pressLength });
					// An entry holds three times, for the first cells, the search and the
					// selection. The loop over the figures picks them by this position.
					times[name].push([await opened, ...(await page.evaluate(() => globalThis.measure.search()))]);
				}
			}
			const details = { times };
			for (const [index, figure] of ["first cells", "a letter in the search", "a selection"].entries()) {
				const [few, many] = ["few", "many"].map((name) => median(times[name].map((values) => values[index])));
				report(`${figure} in a folder of 5,000 files, of 100`, many / few, 2);
			}

			const moves = [];
			for (const [name, count] of Object.entries({ small: 20, large: 2000 })) {
				// Points the objects at this folder's files while they are still at their old
				// place.
				await page.evaluate(([name, count]) => globalThis.measure.use(`from/${name}`, count), [name, count]);
				// The small folder goes first, so `moves[0]` is its time and `moves[1]` that of
				// the large one.
				await page.evaluate((name) => globalThis.measure.move(`from/${name}`, "to"), name).then((time) => moves.push(time));
			}
			details.moves = moves;
			report("moving a folder of 2,000 used files, of 20", moves[1] / moves[0], 3);

			// Makes 250 × 200 = 50,000 inner folders. They come only now, so that the earlier
			// figures are taken without them.
			for (let outer = 0; outer < 250; outer++) {
				for (let inner = 0; inner < 200; inner++) {
					mkdirSync(join(project, "node_modules", `package ${outer}`, `folder ${inner}`), { recursive: true });
				}
			}
			const refreshes = [];
			// The walk runs right before its refresh, so both meet the disk and its cache in a
			// similar state. The ratio is taken within a round, and the median over the ratios.
			for (let round = 0; round < 4; round++) {
				const start = performance.now();
				await walkFolders(project);
				const reference = performance.now() - start;
				const run = () => page.evaluate(() => globalThis.measure.refresh());
				// Without this category the trace would hold no `FunctionCall` events, which
				// `findLongestScript` needs.
				const { outcome, events } = await trace(page, run, "devtools.timeline");
				refreshes.push({ reference, time: outcome, worked: findLongestScript(events) });
			}
			details.refreshes = refreshes;
			report("refreshing 50,000 folders, of a bare walk", median(refreshes.map(({ time, reference }) => time / reference)), 2);
			report("longest script of a refresh, of 50 ms", median(refreshes.map(({ worked }) => worked)) / 50, 1);
			if (process.env.KORVALE_BENCH_DETAILS) console.log(JSON.stringify(details));
		} finally {
			// The application has to be gone before the folder with its profile and project is
			// removed.
			await end();
		}
	} finally {
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
