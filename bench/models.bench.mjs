// What it takes to load large ".obj" and ".stl" files, against the WebGL library's own loaders on the same page, and how
// long the page is held up at a time.
import { bundle, withPage } from "./drawing/with-page.mjs";
import { median } from "./median.mjs";

/** A bumpy surface with texture coordinates and normals. */
function makeObj(megabytes) {
	const lines = ["o hills"];
	// Reckons with 128 bytes for a vertex and its share of the faces. For 20 MB that is 163,840
	// vertices, so a side of 405.
	const side = Math.round(Math.sqrt((megabytes * 1024 * 1024) / 128));
	for (let index = 0; index < side * side; index++) {
		const [x, z] = [index % side, Math.floor(index / side)];
		lines.push(`v ${x}.25 ${(Math.sin(x / 9) * Math.cos(z / 7) * 5).toFixed(6)} ${z}.5`);
		lines.push(`vt ${(x / side).toFixed(6)} ${(z / side).toFixed(6)}`, `vn ${Math.sin(x).toFixed(4)} 0.9 ${Math.cos(z).toFixed(4)}`);
	}
	for (let z = 1; z < side; z++) {
		for (let x = 1; x < side; x++) {
			// Entries in ".obj" files count from 1, and x and z start at 1 here too: at x = 1, z =
			// 1 the first corner is entry 1. One number serves for place, texture coordinate and
			// normal, since the three are written together for each vertex.
			const corner = (dx, dz) => {
				const entry = x + dx + (z + dz - 1) * side;
				return `${entry}/${entry}/${entry}`;
			};
			// Each face has four corners, so a loader also has to split it into triangles.
			lines.push(`f ${corner(0, 0)} ${corner(0, 1)} ${corner(1, 1)} ${corner(1, 0)}`);
		}
	}
	return Buffer.from(lines.join("\n"));
}

/**
 * A binary ".stl" has 80 bytes of header, the count of triangles in 4, and then 50 for each
 * triangle: 12 for the normal, 36 for the corners and 2 for attributes. For 20 MB that makes
 * 419,430 triangles.
 */
function makeStl(megabytes) {
	const triangles = Math.floor((megabytes * 1024 * 1024) / 50);
	const bytes = Buffer.alloc(84 + triangles * 50);
	bytes.writeUInt32LE(triangles, 80);
	for (let triangle = 0; triangle < triangles; triangle++) {
		for (let value = 0; value < 9; value++) {
			// Value 3 of triangle 2 lands at 84 + 100 + 12 + 12 = 208. The normals stay zero, as
			// `Buffer.alloc` fills with zeros.
			bytes.writeFloatLE(Math.sin(triangle + value) * 10 + (triangle % 1000), 84 + triangle * 50 + 12 + value * 4);
		}
	}
	return bytes;
}

/**
 * Both loaders are reached by name through `measure`, so they are timed in the same way. Ours
 * loads into an engine that draws nothing, and the engine is disposed of within the measured time.
 */
const pageScript = `
	import { ImportMeshAsync, NullEngine, Scene } from "korvale";
	import "korvale-loaders";
	import { OBJLoader } from "three/examples/jsm/loaders/OBJLoader.js";
	import { STLLoader } from "three/examples/jsm/loaders/STLLoader.js";
	window.loadOurs = async (file) => {
		const scene = new Scene(new NullEngine());
		const { meshes } = await ImportMeshAsync(file, scene);
		scene.getEngine().dispose();
		return meshes.length;
	};
	window.loadTheirs = (file) => (file.endsWith("obj") ? new OBJLoader() : new STLLoader()).loadAsync(file);
	window.measure = async (name, file) => {
		const start = performance.now();
		await window[name](file);
		return performance.now() - start;
	};
`;

/** In milliseconds of processor time: what else runs on the machine must not count. */
async function findLongestTask(browser, page, file) {
	await browser.startTracing(page, { categories: ["toplevel"] });
	await page.evaluate((file) => window.loadOurs(file), file);
	const { traceEvents } = JSON.parse((await browser.stopTracing()).toString());
	// Thread ids are paired with process ids, and only threads that the trace names as a
	// renderer's main thread are kept, so work in the reading worker doesn't count.
	const threads = new Set(traceEvents.filter(({ args }) => args?.name === "CrRendererMain").map(({ pid, tid }) => `${pid} ${tid}`));
	const tasks = traceEvents.filter(({ pid, tid, tdur }) => tdur && threads.has(`${pid} ${tid}`));
	// `tdur` is in microseconds of thread time: 62,000 becomes 62 ms.
	return Math.max(...tasks.map(({ tdur }) => tdur)) / 1000;
}

/**
 * Imports are resolved from the working directory, so the benchmark has to be started at the root
 * of the repository.
 */
const toSource = (contents) => ({ stdin: { contents, resolveDir: process.cwd() } });

export default async function benchModels(report) {
	// The keys are at once the paths under which the page fetches the files and the source of size
	// and kind in the reports.
	const models = { "/20.obj": makeObj(20), "/40.obj": makeObj(40), "/20.stl": makeStl(20), "/40.stl": makeStl(40) };
	// The worker is bundled by itself and served as JavaScript, despite the ".ts" in its path.
	const worker = await bundle(toSource('import "./packages/korvale-loaders/src/readingWorker.ts";'));
	const files = {
		"/readingWorker.ts": ["text/javascript", worker],
		...Object.fromEntries(Object.entries(models).map(([name, bytes]) => [name, ["application/octet-stream", bytes]])),
	};
	const measure = async (page, browser) => {
		for (const file of Object.keys(models)) {
			const times = { loadOurs: [], loadTheirs: [] };
			const tasks = [];
			// Round -1 lets both loaders run once before their times are kept, which leaves five
			// for each.
			for (let round = -1; round < 5; round++) {
				for (const name of Object.keys(times)) {
					const time = await page.evaluate(([name, file]) => window.measure(name, file), [name, file]);
					if (round >= 0) {
						times[name].push(time);
					}
				}
				tasks.push(await findLongestTask(browser, page, file));
			}
			// "/40.stl" gives the size 40 and the kind "stl".
			const [, size, kind] = /(\d+)\.(\w+)/.exec(file);
			report(`an .${kind} file of ${size} MB`, median(times.loadOurs) / median(times.loadTheirs), 1);
			report(`an .${kind} file of ${size} MB, the page's longest task against 50 ms`, median(tasks) / 50, 1);
		}
	};
	await withPage(toSource(pageScript), measure, files);
}
