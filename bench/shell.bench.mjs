// What files cost a page, against the same work in Node.
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { build } from "esbuild";
import { median } from "./median.mjs";

/** Both by turns, so that a busy moment of the machine hits both. */
async function compare(reference, measured, rounds) {
	const times = { reference: [], measured: [] };
	// Round -1 runs both sides without counting them, so that neither pays for first runs. With 9
	// rounds each side then has 9 times.
	for (let round = -1; round < rounds; round++) {
		for (const [name, run] of Object.entries({ reference, measured })) {
			const start = performance.now();
			await run();
			if (round >= 0) {
				times[name].push(performance.now() - start);
			}
		}
	}
	return median(times.measured) / median(times.reference);
}

export default async function benchShell(report) {
	// The bundle leaves packages as imports, and Node looks them up from the file's own folder, so
	// it must lie inside this package. The process id keeps runs at the same time from overwriting
	// each other's file.
	const script = join(process.cwd(), `packages/desktop-shell/.bench-${process.pid}.mjs`);
	// The bundle lies elsewhere than its source, so `import.meta.url` is replaced by the address
	// of the source; what the code finds relative to itself stays in place.
	await build({
		entryPoints: ["packages/desktop-shell/src/testing/open-shell.ts"],
		outfile: script,
		bundle: true,
		packages: "external",
		platform: "node",
		format: "esm",
		define: { "import.meta.url": JSON.stringify(pathToFileURL("packages/desktop-shell/src/testing/open-shell.ts").href) },
	});
	const { openShell } = await import(pathToFileURL(script).href);
	// The module is in memory once imported, so its file can go before the shell starts.
	rmSync(script);
	const shell = await openShell();
	try {
		const page = await shell.open();
		mkdirSync(join(shell.folder, "small"));
		const paths = Array.from({ length: 2000 }, (_, index) => join(shell.folder, "small", `${index}.json`));
		for (const path of paths) {
			writeFileSync(path, JSON.stringify({ path, values: Array.from({ length: 100 }, Math.random) }));
		}
		// Only the number of files comes back, so that sending their contents out of the page
		// isn't part of the time.
		const readInPage = () => page.run(async ({ files }, paths) => (await Promise.all(paths.map(files.read))).length, paths);
		report("2,000 small files", await compare(() => Promise.all(paths.map((path) => readFile(path))), readInPage, 9), 4);

		const folder = join(shell.folder, "scene");
		for (const name of ["meshes", "geometries"]) {
			mkdirSync(join(folder, name), { recursive: true });
			for (let index = 0; index < 2500; index++) {
				writeFileSync(join(folder, name, `${index}-5d1f0c1e-3b7a-4f8e.json`), "{}");
			}
		}
		const listInNode = async () => {
			const entries = (await readdir(folder, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile());
			return new Map(
				await Promise.all(
					entries.map(async ({ parentPath, name }) => {
						// Size and time come from one stat per file, 5,000 in all, which is the
						// bulk of this reference.
						const { size, mtimeMs } = await stat(join(parentPath, name));
						return [join(parentPath, name), { size, mtimeMs }];
					}),
				),
			);
		};
		// What a save does first: all files with size and time, against those of the last look.
		const noticeInPage = () =>
			page.run(async ({ files }, folder) => {
				// The map stays in the page between rounds. The uncounted round compares with an
				// empty one and finds all 5,000 files changed; the counted ones compare with the
				// round before and find none.
				const seen = globalThis.seen ?? new Map();
				const present = await files.listTree(folder);
				globalThis.seen = present;
				return [...present].filter(([name, { size, modified }]) => seen.get(name)?.size !== size || seen.get(name)?.modified !== modified)
					.length;
			}, folder);
		report("noticing changes among 5,000 files, of listing them in Node", await compare(listInNode, noticeInPage, 9), 1.5);

		const large = join(shell.folder, "large.bin");
		writeFileSync(large, Buffer.alloc(200 * 1024 * 1024, 7));
		// The difference to this level is what counts, as the process holds memory before the file
		// is read.
		const before = process.memoryUsage().rss;
		let highest = before;
		// Samples every 5 ms because the peak may be gone again by the time the read has ended.
		const watch = setInterval(() => {
			highest = Math.max(highest, process.memoryUsage().rss);
		}, 5);
		const readLarge = () => page.run(async ({ files }, path) => (await files.read(path)).length, large);
		// Read once under the sampling, before any timed reading of this file: memory that earlier
		// reads had claimed would raise the starting level and hide the growth.
		await readLarge();
		clearInterval(watch);
		report("memory of the main process for one file of 200 MB", (highest - before) / (200 * 1024 * 1024), 0.25);
		report("one file of 200 MB", await compare(() => readFile(large), readLarge, 5), 3);
	} finally {
		await shell.end();
	}
}
