// What it takes until a dropped model stands in the scene.
import { cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { createServer } from "node:http";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build as bundle } from "esbuild";
import { buildApplication } from "../scripts/build.mjs";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { openEditor } from "./application/open-editor.mjs";
import { findLongest, trace } from "./application/tasks.mjs";
import { median } from "./median.mjs";
import { makeLargeFbx } from "./models/large-fbx.mjs";
import { makeLargeGlb } from "./models/large-glb.mjs";

/**
 * The yardstick for a dropped .fbx: reads the file, converts it and parses the outcome. The
 * converter is loaded before the clock starts, so its own start-up doesn't count.
 */
async function convertInNode(path) {
	const assimp = await createRequire(import.meta.url)("assimpjs")();
	const start = performance.now();
	const files = new assimp.FileList();
	files.AddFile("model.fbx", await readFile(path));
	const converted = assimp.ConvertFileList(files, "assjson");
	// Decoding and parsing belong to the time, since a caller can't use the result before.
	JSON.parse(new TextDecoder().decode(converted.GetFile(0).GetContent()));
	return performance.now() - start;
}

/** A page that knows nothing but the engine, in the same browser. */
async function openPlainPage(context, model) {
	const { outputFiles } = await bundle({
		stdin: {
			contents: `
				import { ImportMeshAsync, NullEngine, Scene } from "korvale";
				import "korvale-loaders";
				window.load = async () => {
					const scene = new Scene(new NullEngine());
					const start = performance.now();
					await ImportMeshAsync("/model.glb", scene);
					const time = performance.now() - start;
					scene.getEngine().dispose();
					return time;
				};
			`,
			resolveDir: process.cwd(),
		},
		bundle: true,
		format: "esm",
		write: false,
		external: ["../draw/index.ts", "node:module"],
		logLevel: "error",
	});
	// What the server gives by path. Other requests, such as a browser's for an icon, get an empty
	// text.
	const answers = {
		"/": ["text/html", '<!doctype html><script type="module" src="/script.js"></script>'],
		"/script.js": ["text/javascript", outputFiles[0].text],
		"/model.glb": ["model/gltf-binary", model],
	};
	const server = createServer((request, response) => {
		const [type, body] = answers[request.url] ?? ["text/plain", ""];
		// Without no-store the browser could take the model from its cache from the second load
		// on, and the comparison with a drop would be skewed.
		response.writeHead(200, { "content-type": type, "cache-control": "no-store" }).end(body);
	});
	// Port 0 lets the system pick a free one, which is read from the server's address afterwards.
	await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
	const page = await context.newPage();
	await page.goto(`http://127.0.0.1:${server.address().port}/`);
	const close = async () => {
		await page.close();
		server.close();
	};
	return { page, close };
}

/** Runs in the page: drops a file onto the viewport, and waits until the scene has its meshes. Nothing is drawn meanwhile. */
async function dropModel({ layout: { preview } }, path) {
	const { scene, canvas } = preview;
	// Any mesh beyond this number ends the wait below, so nothing else may add meshes in the
	// meantime.
	const before = scene.meshes.length;
	preview.setRenderScene(false);
	const dataTransfer = new DataTransfer();
	// The drop carries a JSON list of paths under "assets", here with a single one.
	dataTransfer.setData("assets", JSON.stringify([path]));
	const box = canvas.getBoundingClientRect();
	// The middle of the canvas in page coordinates: a canvas that starts at 200 and is 800 wide
	// gives 600.
	const place = { clientX: box.left + box.width / 2, clientY: box.top + box.height / 2 };
	const from = performance.now();
	canvas.dispatchEvent(new DragEvent("drop", { dataTransfer, ...place, bubbles: true, cancelable: true }));
	// Looks again about every 4 ms, so the time can be too long by roughly that much. If the
	// import fails, this goes on without end.
	while (scene.meshes.length === before) {
		await new Promise((resolve) => setTimeout(resolve, 4));
	}
	const to = performance.now();
	// The tree and the thumbnails follow.
	await new Promise((resolve) => setTimeout(resolve, 1000));
	// The mark has a place both on the page's clock and in the recorded events, which lets
	// findLongest bring the two together. Only its name and start are returned, as plain data can
	// leave the page.
	const { name, startTime } = performance.mark(`dropped ${path}`);
	return { from, to, mark: { name, startTime } };
}

async function measureImports(report, build, folder) {
	const { Viewport } = await importTypescript("tests/support/viewport.ts");
	cpSync("tests/fixtures/empty", join(folder, "project"), { recursive: true });
	const [fbx, glb] = [join(folder, "project/assets/hills.fbx"), join(folder, "project/assets/city.glb")];
	writeFileSync(fbx, makeLargeFbx(300_000));
	const model = await makeLargeGlb(50);
	writeFileSync(glb, model);
	const { page, end } = await openEditor(build, folder);
	try {
		// The first click also waits for the application to start, hence two minutes.
		await page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
		const { editor } = await Viewport.of({ page });
		const drop = async (path) => {
			const outcome = await editor.evaluate(dropModel, path);
			// Comes after the times were taken in the page, so it doesn't count.
			await editor.evaluate(({ layout }) => layout.preview.reset());
			return outcome;
		};
		const [ratios, tasks] = [[], []];
		for (let round = 0; round < 3; round++) {
			// Measured right beside the drop of the same round, so that a slow spell of the
			// machine touches both sides of the ratio.
			const reference = await convertInNode(fbx);
			const { outcome, events } = await trace(page, () => drop(fbx));
			const { from, to, mark } = outcome;
			ratios.push((to - from) / reference);
			// The span ends at the mark and not at `to`, so tasks of the tree and the thumbnails
			// in the second after the import count as well.
			tasks.push(findLongest(events, mark, from, mark.startTime));
		}
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ ratios, tasks });
		report("a dropped .fbx of 300,000 triangles, against the converter alone", median(ratios), 1.3);
		// A share of 100 ms: a longest task of 80 ms is reported as 0.8.
		report("the page's longest task meanwhile, of 100 ms", median(tasks.map(({ worked }) => worked)) / 100, 1);

		const plain = await openPlainPage(page.context(), model);
		const times = { dropped: [], plain: [] };
		// Round -1 warms up both sides and is dropped; seven remain. They take turns, so that both
		// meet the same conditions.
		for (let round = -1; round < 7; round++) {
			const reference = await plain.page.evaluate(() => window.load());
			const { from, to } = await drop(glb);
			if (round >= 0) {
				times.plain.push(reference);
				times.dropped.push(to - from);
			}
		}
		await plain.close();
		if (process.env.KORVALE_BENCH_DETAILS) console.log(times);
		report("a dropped .glb of 50 MB, against the engine's plain load", median(times.dropped) / median(times.plain), 1.2);
	} finally {
		await end();
	}
}

export default async function benchImports(report) {
	// A build named in the environment is used as it is and saves the time of making one.
	const build = process.env.KORVALE_BUILD ?? (await buildApplication());
	const folder = mkdtempSync(join(tmpdir(), "korvale-imports-"));
	try {
		await measureImports(report, build, folder);
	} finally {
		// Files may stay locked for a moment after the application has ended, notably on Windows,
		// so removal is tried again.
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
