// What finding the thing under the pointer costs, in milliseconds: it happens on every move of it.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { build } from "esbuild";
import { median } from "./median.mjs";

async function loadEngine() {
	// Lies in `node_modules` so that the packages left out of the bundle are found from there; the
	// process number keeps runs at the same time apart.
	const script = join(process.cwd(), `node_modules/.bench-picking-${process.pid}.mjs`);
	await build({
		stdin: {
			contents: `
				export * from "./packages/korvale/src/maths/index.ts";
				export * from "./packages/korvale/src/meshes/index.ts";
				export * from "./packages/korvale/src/picking/index.ts";
				export { NullEngine } from "./packages/korvale/src/engine/nullEngine.ts";
				export { FreeCamera } from "./packages/korvale/src/cameras/freeCamera.ts";
				export { Scene } from "./packages/korvale/src/scene/scene.ts";
			`,
			resolveDir: process.cwd(),
		},
		outfile: script,
		bundle: true,
		external: ["../draw/index.ts"],
		packages: "external",
		platform: "node",
		format: "esm",
		logLevel: "error",
	});
	// An absolute path has to become a file URL, since `import` does not take a Windows path.
	const engine = await import(pathToFileURL(script).href);
	// The loaded module stays in memory, so its file can go at once.
	rmSync(script);
	return engine;
}

/**
 * Median of many runs at different places; the first ones build what later ones use. The best of some series counts:
 * others at work on the machine make a series slower, never quicker.
 */
async function measure(run) {
	// `run` is not awaited, so it has to do all its work before it returns.
	const medians = [];
	for (let series = 0; series < 5; series++) {
		const times = [];
		for (let round = -20; round < 200; round++) {
			const start = performance.now();
			// Steps of 37 and 53 spread the places over the 800 × 400 view: run 0 is at 0, 0 and
			// run 22 at 14, 366. No x comes twice within the 220 runs of a series.
			run(((round + 20) * 37) % 800, ((round + 20) * 53) % 400);
			if (round >= 0) {
				times.push(performance.now() - start);
			}
		}
		medians.push(median(times));
		await setTimeout(200);
	}
	return Math.min(...medians);
}

export default async function benchPicking(report) {
	const { NullEngine, Scene, FreeCamera, MeshBuilder, PreparePicking, Vector3 } = await loadEngine();
	const makeScene = () => {
		const scene = new Scene(new NullEngine({ renderWidth: 800, renderHeight: 400 }));
		new FreeCamera("camera", new Vector3(0, 0, -150), scene);
		return scene;
	};

	const crowd = makeScene();
	for (let index = 0; index < 10_000; index++) {
		const box = MeshBuilder.CreateBox(`${index}`, { size: 2 }, crowd);
		// A wall of 100 × 100 boxes, 3 apart, at seven depths: number 205 stands at -135, -144, 2.
		box.position.set((index % 100) * 3 - 150, Math.floor(index / 100) * 3 - 150, index % 7);
	}
	report("ms a pick among 10,000 meshes", await measure((x, y) => crowd.pick(x, y)), 2);
	report("ms a pick among 10,000 meshes with a predicate", await measure((x, y) => crowd.pick(x, y, (mesh) => mesh.isVisible)), 2);

	const large = makeScene();
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 100, segments: 710 }, large);
	// Three indices make a triangle; the check keeps the names of the reports below true if the
	// sphere is ever built with fewer.
	if (ball.getTotalIndices() < 3_000_000) {
		throw new Error("the mesh has less than a million triangles");
	}
	report("ms a pick in a mesh of a million triangles", await measure((x, y) => large.pick(x, y)), 2);
	const size = new Vector3(5, 5, 5);
	// Uses x as an angle and ignores y. The normal has length 1, so 50 times it is a point on the
	// ball, whose radius is 50. Each decal is disposed at once, so they don't pile up in the
	// scene.
	const paint = (x) => {
		const normal = new Vector3(Math.sin(x), 0, -Math.cos(x));
		MeshBuilder.CreateDecal("decal", ball, { position: normal.scale(50), normal, size }).dispose();
	};
	report("ms a decal on a mesh of a million triangles", await measure(paint), 8);

	let longest = 0;
	for (let round = 0; round < 3; round++) {
		// Each round needs a new mesh, because one that was prepared before would have nothing
		// left to do.
		const fresh = MeshBuilder.CreateSphere("fresh", { diameter: 100, segments: 710 }, large);
		let [pause, last] = [0, performance.now()];
		// The timer is held up while the thread is busy, so its longest gap is the longest stretch
		// without a break.
		const watch = setInterval(() => {
			pause = Math.max(pause, performance.now() - last);
			last = performance.now();
		}, 1);
		await PreparePicking([fresh]);
		clearInterval(watch);
		// Keeps the best of three rounds; the first has to set the value, since the minimum with
		// the initial 0 would stay 0.
		longest = round === 0 ? pause : Math.min(longest, pause);
		fresh.dispose();
	}
	report("ms that getting such a mesh ready holds the page up at once", longest, 50);
}
