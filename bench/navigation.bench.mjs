// What a navigation mesh of a large level costs, beside Recast's own generator, how long it blocks the main thread, and what it costs
// to show it.
import { importTypescript } from "../scripts/run-typescript.mjs";
import { withPage } from "./drawing/with-page.mjs";
import { planLevel } from "./level.mjs";

/**
 * Recast counts the height and the climb in cells of `ch`, the radius in cells of `cs`: a climb of
 * 20 is 20 units here, and a radius of 1 is 10.
 */
const parameters = { ch: 1, cs: 10, walkableHeight: 1, walkableRadius: 1, walkableClimb: 20, maxObstacles: 128 };

/** For people of 1.8 m, who climb stairs. */
const levelParameters = { cs: 10, ch: 5, walkableHeight: 36, walkableRadius: 3, walkableClimb: 5, maxObstacles: 128 };

/** A hilly country of 100 × 100 m. */
function makeCountry({ MeshBuilder, NullEngine, Scene }, subdivisions) {
	const scene = new Scene(new NullEngine());
	const ground = MeshBuilder.CreateGround("ground", { width: 10_000, height: 10_000, subdivisions }, scene);
	const positions = ground.getVerticesData("position");
	// Positions lie flat as x, y, z, so only each second value changes; the hills stay between -60
	// and 60.
	for (let i = 0; i < positions.length; i += 3) {
		positions[i + 1] = 60 * Math.sin(positions[i] / 400) * Math.cos(positions[i + 2] / 300);
	}
	ground.setVerticesData("position", positions);
	return { scene, ground };
}

/** Also checks that one gets from the ground to the last room of the top floor, unless its door is closed. */
async function generateLevel({ MeshBuilder, NullEngine, Scene, NavigationPlugin, generateNavMesh }, library) {
	const scene = new Scene(new NullEngine());
	const { boxes, doors } = planLevel(100);
	const meshes = boxes.map(({ size: [width, height, depth], place }) => {
		const box = MeshBuilder.CreateBox("box", { width, height, depth }, scene);
		box.position.set(...place);
		return box;
	});
	const plugin = new NavigationPlugin(library);
	// Puts the editor's generator in place of the plugin's own, so that `createNavMesh` below
	// times the former.
	plugin.generate = (meshes, parameters) => generateNavMesh(library, meshes, parameters, null);
	const start = performance.now();
	await plugin.createNavMesh(meshes, levelParameters);
	const time = performance.now() - start;
	const [x, y, z] = doors[5].place;
	// Aims 120 below the centre of the door and 300 past it in z, and gives the last point of the
	// path, which is as near as one gets.
	const reach = () => plugin.navMeshQuery.computePath({ x: 0, y: 0, z: -1300 }, { x, y: y - 120, z: z + 300 }).path.at(-1);
	// Has to be asked before the obstacle closes the door.
	const climbed = reach();
	const [width, height, depth] = doors[5].size;
	// The obstacle takes half sizes, measured from its centre.
	plugin.addObstacle({ type: "box", position: { x, y, z }, extent: { x: width / 2, y: height / 2, z: depth / 2 }, angle: 0 });
	// With the door open the path must end within 50 units of the goal, seen from above. With it
	// closed, the end must lie at least 200 below the centre of the door; a path that still got
	// through would end near 120 below and throw.
	if (Math.hypot(climbed.x - x, climbed.z - z - 300) > 50 || reach().y > y - 200) {
		throw new Error("the way to the top floor is not what it should be");
	}
	return { meshes, time };
}

export default async function benchNavigation(report) {
	const { core, generators, generateNavMesh, getWorldTriangles, createNavMeshDebugMesh, ...korvale } =
		await importTypescript("bench/navigation/generator.ts");
	await core.init();
	// 707 × 707 squares of two triangles each are 999,698.
	const { scene, ground } = makeCountry(korvale, 707); // a million triangles
	const library = { ...core, ...generators };

	// The timer can only run between tasks, so the longest gap between two of its calls shows how
	// long the thread was blocked.
	let [lastBreak, maxTask] = [performance.now(), 0];
	const look = setInterval(() => {
		maxTask = Math.max(maxTask, performance.now() - lastBreak);
		lastBreak = performance.now();
	});
	const start = performance.now();
	const made = await generateNavMesh(library, [ground], parameters, null);
	// Taken before the debug mesh is made: that counts for the longest task, but not for the
	// generator's time.
	const own = performance.now() - start;
	createNavMeshDebugMesh(library, made.navMesh, scene);
	// Gives the timer one more turn, or the stretch since its last call, with the debug mesh in
	// it, would be lost.
	await new Promise((resolve) => setTimeout(resolve));
	clearInterval(look);

	const { positions, indices } = getWorldTriangles([ground]);
	const plainStart = performance.now();
	generators.generateTileCache(positions, indices, parameters).navMesh.destroy();
	report("a navigation mesh of 1,000,000 triangles, against the library's own generator", own / (performance.now() - plainStart), 0.25);
	report("the longest task of the page meanwhile, in 150 ms", maxTask / 150, 1);

	const level = await generateLevel({ ...korvale, generateNavMesh }, library);
	const levelTriangles = getWorldTriangles(level.meshes);
	const levelStart = performance.now();
	generators.generateTileCache(levelTriangles.positions, levelTriangles.indices, levelParameters).navMesh.destroy();
	report("a level with stairs and six floors, against the library's own generator", level.time / (performance.now() - levelStart), 3);

	const [shownPositions, shownIndices] = core.getNavMeshPositionsAndIndices(made.navMesh);
	// Plain arrays are sent into the page, which makes typed arrays of them again.
	const overlay = { positions: [...shownPositions], indices: [...shownIndices] };
	// As wide and as hilly as the fine country, so the overlay lies along it, but with only 20,000
	// triangles.
	const { ground: coarse } = makeCountry(korvale, 100);
	const country = { positions: [...coarse.getVerticesData("position")], indices: [...coarse.getIndices()] };
	await withPage({ entryPoints: ["bench/navigation/page.js"] }, async (page) => {
		await page.waitForFunction(() => window.compareFrames);
		const ratio = await page.evaluate(([country, overlay]) => window.compareFrames(country, overlay), [country, overlay]);
		report("a frame of a level with its navigation mesh shown, against one without", ratio, 1.1);
	});
}
