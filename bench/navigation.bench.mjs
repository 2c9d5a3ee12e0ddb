// What a navigation mesh of a large level costs, beside Recast's own generator, how long it blocks the main thread, and what it costs
// to show it.
import { importTypescript } from "../scripts/run-typescript.mjs";
import { withPage } from "./drawing/with-page.mjs";

const parameters = { ch: 1, cs: 10, walkableHeight: 1, walkableRadius: 1, walkableClimb: 20, maxObstacles: 128 };

/** A hilly country of 100 × 100 m. */
function makeCountry({ MeshBuilder, NullEngine, Scene }, subdivisions) {
	const scene = new Scene(new NullEngine());
	const ground = MeshBuilder.CreateGround("ground", { width: 10_000, height: 10_000, subdivisions }, scene);
	const positions = ground.getVerticesData("position");
	for (let i = 0; i < positions.length; i += 3) {
		positions[i + 1] = 60 * Math.sin(positions[i] / 400) * Math.cos(positions[i + 2] / 300);
	}
	ground.setVerticesData("position", positions);
	return { scene, ground };
}

export default async function benchNavigation(report) {
	const { core, generators, generateNavMesh, getWorldTriangles, createNavMeshDebugMesh, ...korvale } =
		await importTypescript("bench/navigation/generator.ts");
	await core.init();
	const { scene, ground } = makeCountry(korvale, 707); // a million triangles
	const library = { ...core, ...generators };

	let [lastBreak, maxTask] = [performance.now(), 0];
	const look = setInterval(() => {
		maxTask = Math.max(maxTask, performance.now() - lastBreak);
		lastBreak = performance.now();
	});
	const start = performance.now();
	const made = await generateNavMesh(library, [ground], parameters, null);
	const own = performance.now() - start;
	createNavMeshDebugMesh(library, made.navMesh, scene);
	await new Promise((resolve) => setTimeout(resolve));
	clearInterval(look);

	const { positions, indices } = getWorldTriangles([ground]);
	const plainStart = performance.now();
	generators.generateTileCache(positions, indices, parameters).navMesh.destroy();
	report("a navigation mesh of 1,000,000 triangles, against the library's own generator", own / (performance.now() - plainStart), 0.25);
	report("the longest task of the page meanwhile, in 150 ms", maxTask / 150, 1);

	const [shownPositions, shownIndices] = core.getNavMeshPositionsAndIndices(made.navMesh);
	const overlay = { positions: [...shownPositions], indices: [...shownIndices] };
	const { ground: coarse } = makeCountry(korvale, 100);
	const country = { positions: [...coarse.getVerticesData("position")], indices: [...coarse.getIndices()] };
	await withPage({ entryPoints: ["bench/navigation/page.js"] }, async (page) => {
		await page.waitForFunction(() => window.compareFrames);
		const ratio = await page.evaluate(([country, overlay]) => window.compareFrames(country, overlay), [country, overlay]);
		report("a frame of a level with its navigation mesh shown, against one without", ratio, 1.1);
	});
}
