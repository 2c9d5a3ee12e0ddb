/*
 * Builds small levels in a scene without a display and judges the generator by the areas and paths
 * that come out. `createLevel` supplies the meshes, and `build` runs them through a
 * `NavigationPlugin` whose generation is replaced by `generateNavMesh`, then returns helpers that
 * read the plug-in's current mesh. Some tests call the planning, the triangle lists or the polygon
 * expansion directly, with numbers that can be checked by hand. Lengths are centimetres, and areas
 * are compared in whole square metres. The WebAssembly module has to be initialized before
 * anything else runs.
 */
import * as core from "@recast-navigation/core";
import * as generators from "@recast-navigation/generators";
import { type AbstractMesh, Matrix, type Mesh, MeshBuilder, NullEngine, Quaternion, Scene, TransformNode, Vector3 } from "korvale";
import { type MeshInWorld, measureObstacle, type NavigationParameters, NavigationPlugin, toObstacleShape } from "korvale-addons";
import { beforeAll, describe, expect, test } from "vitest";
import { Slices } from "../../../../tools/slices.ts";
import { getStaticMeshes } from "../meshes.ts";
import { generateNavMesh, type IsolatedAreasRemovalOptions } from "./generate-nav-mesh.ts";
import { generateTileCache } from "./generate-tile-cache.ts";
import { expandPolygon, type Point } from "./polygon.ts";
import { planTileCache } from "./tile-cache-plan.ts";
import { getTilesTriangles } from "./tiles-triangles.ts";
import { getWalkableAreas } from "./walkable-areas.ts";

// The promise is returned, so the tests wait for the module. Without it no native array or mesh
// can be created.
beforeAll(() => core.init());

const library = { ...core, ...generators };
/** Of a new folder, with an agent that climbs a kerb. */
const parameters: NavigationParameters = { ch: 1, cs: 10, walkableHeight: 1, walkableRadius: 1, walkableClimb: 20 };

function createLevel() {
	const scene = new Scene(new NullEngine());
	// The position is the centre of the box: one that is 100 high stands on the ground at a Y of
	// 50.
	const addBox = (size: [number, number, number], position: [number, number, number]): Mesh => {
		const [width, height, depth] = size;
		const box = MeshBuilder.CreateBox("box", { width, height, depth }, scene);
		box.position.set(...position);
		return box;
	};
	const addGround = (size: number, subdivisions = 1) =>
		MeshBuilder.CreateGround("ground", { width: size, height: size, subdivisions }, scene);
	return { scene, addBox, addGround };
}

/**
 * Values in `more` win over the shared parameters. The labels are collected in the order in which
 * they first appear, which shows what passes the generator made.
 */
async function build(
	meshes: (AbstractMesh | MeshInWorld)[],
	options: IsolatedAreasRemovalOptions | null = null,
	more: NavigationParameters = {},
) {
	const plugin = new NavigationPlugin(library);
	const labels = new Set<string>();
	// Has to be replaced before `createNavMesh`, which calls it.
	plugin.generate = (meshes, parameters) => generateNavMesh(library, meshes, parameters, options, ({ label }) => labels.add(label));
	await plugin.createNavMesh(meshes, { ...parameters, ...more });
	// Reads the mesh anew at each call. A surface of 10,000 square centimetres is one square
	// metre, so small differences at the borders vanish in the rounding.
	const areas = () => getWalkableAreas(plugin.navMesh!).map(({ surface }) => Math.round(surface / 10_000));
	const findPath = (from: Point, to: Point) => {
		const toVector = ([x, y, z]: Point) => ({ x, y, z });
		return plugin.navMeshQuery!.computePath(toVector(from), toVector(to)).path;
	};
	return { plugin, areas, findPath, labels };
}

describe("the generator", () => {
	test("builds in open country what the library's own does", async () => {
		const { addGround, addBox } = createLevel();
		const meshes = [addGround(3000, 20), addBox([300, 100, 300], [400, 50, 0])];
		const { plugin } = await build(meshes);
		const { getWorldTriangles, toTileCacheConfiguration } = await import("korvale-addons");
		const { positions, indices } = getWorldTriangles(meshes);
		const own = generators.generateTileCache(positions, indices, toTileCacheConfiguration(parameters));
		const describeMesh = (navMesh: core.NavMesh) => core.getNavMeshPositionsAndIndices(navMesh);
		// Positions and indices have to be equal in order, too, so tiles or polygons in another
		// sequence would fail here.
		expect(describeMesh(plugin.navMesh!)).toEqual(describeMesh(own.navMesh!));
	});

	test("lets walkers find their way through a town to its other end", async () => {
		const { addGround, addBox } = createLevel();
		// 15 by 15 houses stand 1700 apart, from -11,900 to 11,900. Each is 900 wide, which leaves
		// streets of 800, and the ground reaches 13,000 to each side.
		const houses = Array.from({ length: 225 }, (_, at) =>
			addBox([900, 600, 900], [(at % 15) * 1700 - 11_900, 300, Math.floor(at / 15) * 1700 - 11_900]),
		);
		const { findPath } = await build([addGround(26_000), ...houses], null, { cs: 30 });
		// A precision of -2 accepts an end within 50 of the goal. A path that breaks off halfway
		// would end far from it.
		expect(findPath([-12_900, 0, -12_900], [12_900, 0, 12_900]).at(-1)).toMatchObject({
			x: expect.closeTo(12_900, -2),
			z: expect.closeTo(12_900, -2),
		});
	});

	test("loses nothing where triangles are dense", async () => {
		const { addGround } = createLevel();
		// 590 subdivisions make 696,200 triangles, each about 1 wide where a cell is 10. Both
		// grounds have the same outline, so their areas must agree.
		const [dense, plain] = [await build([addGround(600, 590)]), await build([addGround(600)])];
		expect(dense.areas()).toEqual(plain.areas());
	});

	test("has room for six floors", async () => {
		const { addGround } = createLevel();
		const floors = Array.from({ length: 6 }, (_, floor) => {
			const ground = addGround(3000);
			ground.position.y = floor * 300;
			return ground;
		});
		// The floors are 300 apart and the agent is 180 high, so it fits between them. First all
		// six must be equal, then equal to a floor that is built alone, which rules out six that
		// lack the same piece.
		const { areas } = await build(floors, null, { walkableHeight: 180 });
		expect(areas()).toEqual(Array(6).fill(areas()[0]));
		expect(areas()).toEqual((await build(floors.slice(0, 1))).areas().flatMap((area) => Array(6).fill(area)));
	});

	test("leaves the way open where an obstacle stands, which is no ground", async () => {
		const { scene, addGround, addBox } = createLevel();
		// The door is as deep as the ground and cuts it in two. When it counts as ground geometry,
		// the path ends on the near side, so the X of its last point tells whether the goal at 400
		// was reached.
		const [ground, door] = [addGround(1000), addBox([300, 300, 1000], [0, 150, 0])];
		const entries = [ground, door].map(({ id }) => ({ id, enabled: true }));
		const obstacles = [{ id: door.id, enabled: true, type: "box" as const }];
		const isOpen = async (meshes: MeshInWorld[]) => (await build(meshes)).findPath([-400, 0, 0], [400, 0, 0]).at(-1)!.x > 390;
		expect(await isOpen(getStaticMeshes(scene, entries))).toBe(false);
		expect(await isOpen(getStaticMeshes(scene, entries, false, obstacles))).toBe(true);
	});

	test("finds the ground of a level that is higher than the library counts", async () => {
		const { addGround } = createLevel();
		const [valley, plateau] = [addGround(1000), addGround(1000)];
		// 20,000 cells of height 1 are far more than the 8191 that one tile can hold upwards. Each
		// tile therefore counts from its own floor, and the plateau must come out at its true
		// height instead of being clamped.
		plateau.position.set(1500, 20_000, 0);
		const { areas, findPath } = await build([valley, plateau]);
		expect(areas()).toHaveLength(2);
		expect(findPath([1200, 20_000, 0], [1800, 20_000, 0]).map(({ y }) => Math.round(y / 10))).toEqual([2000, 2000]);
	});

	test("lets a dome of sky reach as far as it likes", async () => {
		const { scene, addGround } = createLevel();
		const dome = MeshBuilder.CreateSphere("sky", { diameter: 1_000_000, sideOrientation: 1 }, scene);
		// Every third value, from the second on, is a height. The lower half of the sphere is
		// pressed flat to 0 here, and the filter below drops triangles that have no corner above
		// 0, so the dome brings no floor of its own.
		const positions = dome.getVerticesData("position")!.map((value, index) => (index % 3 === 1 ? Math.max(0, value) : value));
		dome.setVerticesData("position", positions);
		dome.setIndices(
			dome.getIndices()!.filter((_, index, all) => {
				const first = index - (index % 3);
				return [0, 1, 2].some((corner) => positions[all[first + corner]! * 3 + 1]! > 0);
			}),
		);
		// At 320 per tile the dome would need more than 3000 tiles each way. The plan has to be
		// made again from the ground alone, and then the areas match those of the level without a
		// dome.
		const [plain, domed] = [await build([addGround(2000)]), await build([addGround(2000), dome])];
		expect(domed.areas()).toEqual(plain.areas());
	});

	test("derives its values from the configuration", () => {
		const size: [Point, Point] = [
			[0, 0, 0],
			[3200, 100, 3200],
		];
		// 3200 at 10 per cell are 320 cells, or 10 tiles of 32 each way. The radius of 1.9 counts
		// as 1, which gives a border of 4 cells and a width of 32 + 2 × 4 = 40.
		const plan = planTileCache({ cs: 10, detailSampleDist: 0.9, walkableRadius: 1.9 }, size);
		const { rcConfig, grid, maxTiles, maxPolys } = plan;
		expect([rcConfig.detailSampleDist, rcConfig.minRegionArea, rcConfig.mergeRegionArea, rcConfig.borderSize, rcConfig.width]).toEqual([
			9, 64, 400, 4, 40,
		]);
		expect([grid.width, grid.height, maxTiles, maxPolys]).toEqual([10, 10, 4096, 1024]);
		// A sample distance below 0.9 becomes 0, whereas 0.9 itself is multiplied by the cell size
		// to give 9.
		expect(planTileCache({ cs: 10, detailSampleDist: 0.8 }, size).rcConfig.detailSampleDist).toBe(0);
		// Tiles and polygons share 22 bits of a reference: 4096 × 1024 and 16384 × 256 are the
		// same product. More tiles leave fewer polygons for each.
		expect(planTileCache({ cs: 1 }, size)).toMatchObject({ maxTiles: 16384, maxPolys: 256 });
	});

	test("gives each tile the triangles that reach it or its border", async () => {
		const grid = { origin: [0, 0, 0] as const, width: 3, height: 1, tileWorldSize: 10, borderWorldSize: 1 };
		const triangle = (x: number) => [x, 0, 5, x + 0.5, 0, 5, x, 0, 6];
		// With a border of 1, the first tile reaches to 11. The triangle from 10.5 to 11 therefore
		// belongs to the first and the second tile, the one at -50 to none, and the one at 25 to
		// the third.
		const positions = [triangle(5), triangle(10.5), triangle(-50), triangle(25)].flat();
		const indices = positions.map((_, index) => index).slice(0, 12);
		const { offsets, triangles, maxTileTrianglesCount } = await getTilesTriangles(positions, indices, grid, new Slices(50));
		// The offsets say where the list of each tile begins and ends: entries 0 to 2 are
		// triangles 0 and 1 of the first tile, entry 2 is triangle 1 again, and entry 3 is
		// triangle 3.
		expect([[...offsets], [...triangles], maxTileTrianglesCount]).toEqual([[0, 2, 3, 4], [0, 1, 1, 3], 2]);
	});

	test.each([
		["a level of 500 × 500 m", 50_000],
		["a sky box of 10 km", 1_000_000],
	])("refuses %s at once, with the reason", async (_, size) => {
		const { addGround } = createLevel();
		await expect(build([addGround(size)])).rejects.toThrow("Use larger cells");
		// The larger cells make the level 1000 cells wide whatever its size, so about 32 tiles
		// each way suffice. At 10 per cell, 50,000 would need 157 each way.
		await expect(build([addGround(size)], null, { cs: size / 1000 })).resolves.toBeDefined();
	});

	test.each<[string, NavigationParameters, RegExp]>([
		["too tall", { walkableHeight: 256 }, /"Walkable Height" is 256 cells/],
		["too wide to be counted", { walkableRadius: 128 }, /"Walkable Radius" is 128 cells/],
		["too wide for the ground", { walkableRadius: 110 }, /Nothing is left to walk on/],
	])("says why there is no way for somebody who is %s", async (_, agent, reason) => {
		const { addGround } = createLevel();
		await expect(build([addGround(2000)], null, agent)).rejects.toThrow(reason);
		// The reason must be the same when isolated areas are to be removed, as the check for
		// ground comes before their removal.
		await expect(build([addGround(2000)], { referencePosition: null }, agent)).rejects.toThrow(reason);
	});

	test("tells its progress and ends at 1, also without triangles", async () => {
		const seen: number[] = [];
		const { navMesh, tileCache } = await generateTileCache(
			[],
			[],
			{
				bounds: [
					[0, 0, 0],
					[100, 10, 100],
				],
			},
			{ onProgress: (p) => seen.push(p) },
		);
		// Progress between the tiles is reported only when a time slice is used up. This run is
		// too short for that, and just the final 1 arrives.
		expect(seen).toEqual([1]);
		tileCache.destroy();
		navMesh.destroy();
	});
});

describe("of static meshes", () => {
	/** Flat on one side, and a slope on the other: upside down or mirrored it is another country. */
	function addSlope(scene: Scene, transform = new Matrix()) {
		const mesh = MeshBuilder.CreateGround("slope", { width: 1000, height: 1000, subdivisions: 10 }, scene);
		mesh.setVerticesData(
			"position",
			mesh.getVerticesData("position")!.map((value, at, all) => (at % 3 === 1 ? Math.max(0, 0.2 * all[at - 1]!) : value)),
		);
		// Baking the inverse cancels the transform that the mesh gets later, so in the world the
		// slope lies where it was.
		return mesh.bakeTransformIntoVertices(transform.inverse());
	}

	/** A mesh with this transform, whose vertices lie so that it covers the same ground as all others. */
	function addTransformed(scene: Scene, scaling: Vector3, angle: Vector3, parent: TransformNode | null = null) {
		// This node only serves to compute the world matrix, parent included, before the mesh
		// exists.
		const node = new TransformNode("place", scene);
		Object.assign(node, { scaling, rotation: angle, position: new Vector3(70, 30, -40), parent });
		const mesh = addSlope(scene, node.computeWorldMatrix(true));
		Object.assign(mesh, { scaling, rotation: angle, position: node.position, parent });
		return mesh;
	}

	function addParent(scene: Scene) {
		const parent = new TransformNode("parent", scene);
		parent.scaling.set(2, 3, 0.5);
		parent.position.set(-100, 5, 20);
		return parent;
	}

	const one = Vector3.One();

	test.each<[string, (scene: Scene) => AbstractMesh]>([
		["turned", (scene) => addTransformed(scene, one, new Vector3(0.4, 2, 1))],
		["mirrored", (scene) => addTransformed(scene, new Vector3(-1, 2, 1), new Vector3(0, 1, 0))],
		["under a scaled parent", (scene) => addTransformed(scene, one, new Vector3(0, 0.5, 0), addParent(scene))],
		[
			"an instance that is mirrored",
			(scene) => {
				const source = addTransformed(scene, new Vector3(1, 1, -1), new Vector3(0, 1, 0));
				const instance = source.createInstance("instance");
				// The values are cloned, so lifting the source to 5000 leaves the instance where
				// it is. The result is right only if the instance's own place counts.
				Object.assign(instance, { scaling: source.scaling.clone(), rotation: source.rotation.clone(), position: source.position.clone() });
				source.position.y = 5000;
				return instance;
			},
		],
		[
			"many in one",
			(scene) => {
				const transform = Matrix.Compose(one, Quaternion.FromEulerAngles(0, 1, 0), new Vector3(300, 0, 0));
				const mesh = addSlope(scene, transform);
				// The mesh itself stays untransformed, and its vertices hold the inverse. Just the
				// matrix of the thin instance brings them back to the common ground.
				mesh.thinInstanceAdd(transform);
				return mesh;
			},
		],
		[
			"with reversed faces",
			(scene) => {
				const mesh = addSlope(scene).flipFaces();
				// Winding and side orientation are changed together, so a generator that looked at
				// the winding alone would take the top for the underside.
				mesh.sideOrientation = 0;
				return mesh;
			},
		],
		[
			"with levels of detail",
			(scene) => {
				const mesh = MeshBuilder.CreateBox("fine", { size: 5000 }, scene);
				mesh.addLODLevel(1000, MeshBuilder.CreateBox("middle", { size: 4000 }, scene));
				// The slope is the last level that has a mesh, since the one after it is null. The
				// twin has to match this one, not the boxes, which are far larger.
				mesh.addLODLevel(2000, addSlope(scene, Matrix.Translation(0, 50, 0)));
				mesh.addLODLevel(3000, null);
				// Lifts the slope by the 50 that were baked out of it.
				mesh.position.y = 50;
				return mesh;
			},
		],
	])("one %s is as good as its plain twin", async (_, add) => {
		const { scene } = createLevel();
		const describeGround = async (mesh: AbstractMesh) => {
			const { areas, findPath } = await build(getStaticMeshes(scene, [{ id: mesh.id, enabled: true }], true));
			// The goal lies on the slope: 0.2 × 450 is 90.
			const path = findPath([-450, 0, 0], [450, 90, 0]);
			return { area: areas()[0]!, height: path.at(-1)!.y };
		};
		const [own, plain] = [await describeGround(add(scene)), await describeGround(addSlope(scene))];
		// Where the first cell begins changes the border a little.
		expect(Math.abs(own.area - plain.area)).toBeLessThan(5);
		// A precision of -1 allows a difference of less than 5.
		expect(own.height).toBeCloseTo(plain.height, -1);
		// Entries whose mesh doesn't exist, or that are disabled, are passed over without an
		// error.
		expect(
			getStaticMeshes(scene, [
				{ id: "gone", enabled: true },
				{ id: scene.meshes[0]!.id, enabled: false },
			]),
		).toEqual([]);
	});
});

describe("isolated areas", () => {
	/** A table and a large roof over the ground. */
	const createYard = () => {
		const { addGround } = createLevel();
		const [ground, table, roof] = [addGround(3000), addGround(400), addGround(800)];
		table.position.y = 100;
		// The roof covers 500 to 1300 on both axes and thus lies wholly over the ground, which
		// ends at 1500.
		roof.position.set(900, 250, 900);
		return { meshes: [ground, table, roof] };
	};

	test("are gone, except large ones, and the ground around them is whole", async () => {
		const { meshes } = createYard();
		const all = await build(meshes);
		expect(all.areas()).toHaveLength(3);
		const [ground, large] = all.areas();
		// 200,000 is 20 square metres. The table has 16 at most and goes, while the roof with up
		// to 64 stays. The ground must keep its full area although both hung above it.
		const few = await build(meshes, { minimumArea: 200_000, referencePosition: null });
		expect(few.areas()).toEqual([ground, large]);
		expect([...few.labels].at(-1)).toBe("Removing isolated areas");
		expect((await build(meshes, { referencePosition: null })).areas()).toEqual([ground]);
	});

	test("stay alone when they are the one with the reference node", async () => {
		const { meshes } = createYard();
		// The search reaches 100 up and down from 130, which includes the table at 100 but not the
		// ground at 0. The minimum of 0 would keep everything, yet it has no effect beside a
		// reference position.
		const roof = await build(meshes, { minimumArea: 0, referencePosition: { x: 0, y: 130, z: 0 } });
		expect(roof.areas()).toEqual([13]);
		// From 900 the nearest surface below is the table, 800 away and out of reach.
		await expect(build(meshes, { referencePosition: { x: 0, y: 900, z: 0 } })).rejects.toThrow("No walkable area found around");
	});

	test("cost nothing when there are none", async () => {
		const { addGround } = createLevel();
		expect([...(await build([addGround(2000)], { referencePosition: null })).labels]).toEqual(["Generating"]);
	});

	test("are widened by their corners, but not into the next tile", () => {
		const square: Point[] = [
			[0, 0, 0],
			[10, 0, 0],
			[10, 0, 10],
			[0, 0, 10],
		];
		// The third edge, from (10, 10) to (0, 10), lies on a tile border and keeps its Z of 10.
		// The other three move outwards by the margin.
		const polygon = { links: [], vertices: square, tileBorderEdges: [false, false, true, false], surface: 100, isOffMeshConnection: false };
		expect(expandPolygon(polygon, 1)).toEqual([
			[-1, 0, -1],
			[11, 0, -1],
			[11, 0, 10],
			[-1, 0, 10],
		]);
		const wedge = {
			...polygon,
			vertices: [
				[0, 0, 0],
				[10, 0, 0],
				[10, 0, 10],
			] as Point[],
			tileBorderEdges: [false, false, false],
		};
		// The right angle keeps a single point, as in the square, which leaves four for the two
		// sharp corners. Cut off like this, they don't reach far beyond the margin.
		expect(expandPolygon(wedge, 1)).toHaveLength(5);
	});
});

describe("obstacles", () => {
	// Counts only the way along the ground. The slice drops the first point, so `index` refers to
	// the point before.
	const length = (path: { x: number; z: number }[]) =>
		path.slice(1).reduce((sum, point, index) => sum + Math.hypot(point.x - path[index]!.x, point.z - path[index]!.z), 0);

	test.each([
		["a crate", { type: "box", position: new Vector3(0, 50, 0), extent: new Vector3(50, 50, 50), angle: 0 }, 50],
		["a long wall", { type: "box", position: new Vector3(0, 50, 0), extent: new Vector3(25, 50, 900), angle: 0 }, 900],
		["a turned wall", { type: "box", position: new Vector3(0, 50, 0), extent: new Vector3(900, 50, 25), angle: Math.PI / 2 }, 900],
		["a container", { type: "box", position: new Vector3(0, 50, 0), extent: new Vector3(600, 50, 600), angle: 0 }, 600],
		["a pillar", { type: "cylinder", position: new Vector3(0, 0, 0), radius: 100, height: 100 }, 100],
		["a tower", { type: "cylinder", position: new Vector3(0, 0, 0), radius: 700, height: 100 }, 700],
	] as const)("%s is walked round until it goes", async (_, shape, reach) => {
		const { addGround } = createLevel();
		const { plugin, findPath } = await build([addGround(3000)]);
		const [from, to]: Point[] = [
			[-1200, 0, 0],
			[1200, 0, 0],
		];
		const obstacle = plugin.addObstacle(shape)!;
		const round = findPath(from!, to!);
		// The straight way runs along a Z of 0, so the path has to swing out at least as far as
		// the obstacle reaches to one side.
		expect(Math.max(...round.map(({ z }) => Math.abs(z)))).toBeGreaterThanOrEqual(reach);
		const { nearest, left } = walkTogether(plugin.navMesh!, from!, to!);
		// Every reach in the table is above 25, so the bound is 17.5 throughout: less than half
		// the thickness of the thinnest wall, measured to the centre of an agent.
		expect(nearest).toBeGreaterThan(0.7 * Math.min(reach, 25));
		expect(left).toBe(0);
		const read = new NavigationPlugin(library);
		read.readTileCache(plugin.writeTileCache());
		plugin.removeObstacle(obstacle);
		// From -1200 to 1200 the straight way is 2400, which the path must have again once the
		// obstacle is gone.
		expect(length(findPath(from!, to!))).toBeCloseTo(2400, -1);
		read.dispose();
	});

	/** Ten go at once. Returns how near to the middle of the level one came, and how many didn't arrive. */
	function walkTogether(navMesh: core.NavMesh, [fromX]: Point, [toX]: Point) {
		const crowd = new core.Crowd(navMesh, { maxAgents: 10, maxAgentRadius: 30 });
		const agents = Array.from({ length: 10 }, (_, index) => {
			// The agents start side by side from -270 to 270, 60 apart, and each heads straight
			// across to its own Z.
			const z = (index - 4.5) * 60;
			const agent = crowd.addAgent(
				{ x: fromX, y: 0, z },
				{ radius: 20, height: 180, maxSpeed: 400, maxAcceleration: 2000, collisionQueryRange: 200 },
			);
			agent.requestMoveTarget({ x: toX, y: 0, z });
			return agent;
		});
		let nearest = Number.POSITIVE_INFINITY;
		// 600 steps of a twentieth are 30 seconds. At full speed the straight way takes about 6,
		// so there is time for a detour and for crowding.
		for (let step = 0; step < 600; step++) {
			crowd.update(1 / 20);
			nearest = Math.min(nearest, ...agents.map((agent) => Math.hypot(agent.position().x, agent.position().z)));
		}
		// Whoever is within 150 of the goal's X counts as arrived, since the agents may jostle at
		// the end. The positions must be read before the crowd is destroyed.
		const left = agents.filter((agent) => agent.position().x < toX - 150).length;
		crowd.destroy();
		return { nearest, left };
	}

	test.each(["box", "cylinder"] as const)(
		"a %s of a file stands where its mesh stands, also when that hangs a little above the ground",
		async (type) => {
			const { addGround, addBox } = createLevel();
			const { findPath, plugin } = await build([addGround(3000)], null, { walkableHeight: 180, walkableRadius: 4 });
			// With a height of 300 around 153, the crate hangs 3 above the ground. It is created
			// after the build and so isn't part of the level.
			const crate = addBox([200, 300, 200], [0, 153, 0]);
			plugin.addObstacle(toObstacleShape({ id: "", enabled: true, type, ...measureObstacle(crate, type) })!);
			const path = findPath([-1000, 0, 0], [1000, 0, 0]);
			// By the agent's own width.
			expect(Math.max(...path.map(({ z }) => Math.abs(z)))).toBeGreaterThan(130);
		},
	);

	test("turn about their hinge, and stand where they are seen", () => {
		const { addBox } = createLevel();
		const door = addBox([100, 200, 10], [0, 0, 0]);
		// The origin is now at the lower edge of one side, like a hinge. The measured position has
		// to be the centre of the box, not this origin.
		door.bakeTransformIntoVertices(Matrix.Translation(50, 100, 0));
		expect(measureObstacle(door, "box").position).toEqual([50, 100, 0]);
	});

	test("close no more than a fence that stands askew", async () => {
		const { addGround, addBox } = createLevel();
		const { findPath, plugin } = await build([addGround(3000)]);
		const fence = addBox([200, 20, 2000], [0, 100, 0]);
		// Tipped over, the 200 of its width stand upright and the 20 are its thickness. Seen from
		// above, it is a thin line along X = Z.
		fence.rotation.set(0, Math.PI / 4, Math.PI / 2); // lies on its side
		plugin.addObstacle(toObstacleShape({ id: "", enabled: true, type: "box", ...measureObstacle(fence, "box") })!);
		// The first two ways run parallel to the fence, about 354 from it, and the third crosses
		// it. A box around the turned fence with sides along the axes would block all three.
		const areStraight = [
			[
				[600, 0, 100],
				[100, 0, -400],
			],
			[
				[100, 0, 600],
				[-400, 0, 100],
			],
			[
				[400, 0, -400],
				[-400, 0, 400],
			],
		].map(([from, to]) => findPath(from as Point, to as Point).length === 2);
		// A path of two points is a straight line without a detour.
		expect(areStraight).toEqual([true, true, false]);
	});

	test("leave no hole, wherever they stand", async () => {
		const { addGround } = createLevel();
		const { plugin } = await build([addGround(4000)]);
		for (let round = 0; round < 60; round++) {
			// A tile is 320 wide, so the remainders move the obstacle to ever different places
			// within one, with changing sizes and three angles.
			const [x, z, half, angle] = [(round * 37) % 320, (round * 101) % 320, 40 + ((round * 53) % 400), (round % 3) * 0.4];
			const obstacle = plugin.addObstacle({ type: "box", position: { x, y: 0, z }, extent: { x: half, y: 50, z: half }, angle: angle })!;
			// A grid of 11 by 11 points, from -1 to 1 in both directions, relative to half the
			// size of the box.
			const positions = Array.from({ length: 121 }, (_, at) => [((at % 11) - 5) / 5, (Math.floor(at / 11) - 5) / 5] as const);
			const isOpen = ([right, ahead]: readonly [number, number]) => {
				const [a, b] = [right * (half - 5), ahead * (half - 5)];
				// Turns the point by the same angle as the box. The 5 taken off above keep it just
				// inside the edge.
				const position = { x: x + a * Math.cos(angle) + b * Math.sin(angle), y: 0, z: z - a * Math.sin(angle) + b * Math.cos(angle) };
				return plugin.navMeshQuery!.findNearestPoly(position, { halfExtents: { x: 1, y: 50, z: 1 } }).isOverPoly;
			};
			// The round is part of the comparison, so a failure tells which placement has the
			// hole.
			expect([round, positions.filter(isOpen).length]).toEqual([round, 0]);
			plugin.removeObstacle(obstacle);
		}
	});

	test("take no place for good where nobody walks", async () => {
		const { addGround, addBox } = createLevel();
		// Its last tiles are empty for the most part, and so is the space between the two.
		const { plugin, findPath } = await build([addGround(2000), addBox([600, 10, 600], [1400, 500, 0])], null, { maxObstacles: 8 });
		const shape = { type: "box", extent: { x: 30, y: 50, z: 30 }, angle: 0.5 } as const;
		for (const [x, y, z] of [
			[1080, 0, 0],
			[1200, 0, 1100],
			[9000, 0, 0],
			[0, 700, 0],
			[0, -300, 0],
		] as const) {
			// Twenty rounds are more than the 8 obstacles there is room for. If a removed one kept
			// its place, a later one would get null.
			for (let round = 0; round < 20; round++) {
				const obstacle = plugin.addObstacle({ ...shape, position: { x, y, z } });
				expect([x, y, z, round, obstacle !== null]).toEqual([x, y, z, round, true]);
				plugin.removeObstacle(obstacle!);
			}
		}
		// Between two tiles as well.
		for (const z of [-995, -360, 0, 280, 995]) {
			expect([z, plugin.addObstacle({ ...shape, position: { x: 0, y: 0, z } }) !== null]).toEqual([z, true]);
		}
		// The obstacle in the middle is still standing, so the path needs more than its two ends,
		// while the one on the high box stays straight.
		expect(findPath([-500, 0, 0], [500, 0, 0]).length).toBeGreaterThan(2);
		expect(findPath([1200, 500, 0], [1600, 500, 0])).toHaveLength(2);
	});

	test("stand on hills and in hollows, too", async () => {
		const { addGround } = createLevel();
		const ground = addGround(300, 30);
		const waves = ground.getVerticesData("position")!.map((value, index, all) => {
			// For a height, the neighbours in the list are the X and Z of the same vertex. For
			// other values they mean nothing and go unused.
			const [x, z] = [all[index - 1]!, all[index + 1]!];
			// A cone 30 high rises at an X of 60, and one 30 deep sinks at -60, each with a radius
			// of 60.
			return index % 3 === 1 ? 30 * Math.max(0, 1 - Math.hypot(x - 60, z) / 60) - 30 * Math.max(0, 1 - Math.hypot(x + 60, z) / 60) : value;
		});
		ground.setVerticesData("position", waves);
		const { plugin } = await build([ground], null, { maxObstacles: 8 });
		for (const [x, y] of [
			[60, 33],
			[-60, -27],
		] as const) {
			// Without a polygon in the searched box the reference is 0. The box reaches 5 to each
			// side, well within the obstacle's 20.
			const isBlocked = () => !plugin.navMeshQuery!.findNearestPoly({ x, y, z: 0 }, { halfExtents: { x: 5, y: 50, z: 5 } }).nearestRef;
			expect([x, isBlocked()]).toEqual([x, false]);
			plugin.addObstacle({ type: "box", position: { x, y, z: 0 }, extent: { x: 20, y: 5, z: 20 }, angle: 0 });
			expect([x, isBlocked()]).toEqual([x, true]);
		}
	});

	test("hold also when they are many, and come and go ten times", async () => {
		const { addGround } = createLevel();
		// The extra obstacle of each round stays, so the tenth round holds 160, which still fits
		// into 200.
		const { plugin, findPath } = await build([addGround(4000)], null, { maxObstacles: 200 });
		const shapes = Array.from({ length: 150 }, (_, i) => ({
			type: "box" as const,
			position: new Vector3(((i % 15) - 7) * 200, 50, (Math.floor(i / 15) - 5) * 200),
			extent: new Vector3(50, 50, 50),
			angle: 0,
		}));
		const isBlocked = ({ position }: (typeof shapes)[number]) =>
			!plugin.navMeshQuery!.findNearestPoly({ ...position, y: 0 }, { halfExtents: { x: 10, y: 50, z: 10 } }).nearestRef;
		for (let round = 0; round < 10; round++) {
			// Added with `false`, they wait until the last call with `true` brings the mesh up to
			// date for all of them. The removal below does the same with its last one.
			const added = shapes.map((shape) => plugin.addObstacle(shape, false));
			plugin.addObstacle({ ...shapes[0]!, position: new Vector3(1900, 0, 1900) }, true);
			expect(added.every(Boolean)).toBe(true);
			expect(shapes.filter(isBlocked)).toHaveLength(150);
			for (const [index, obstacle] of added.entries()) {
				plugin.removeObstacle(obstacle!, index === added.length - 1);
			}
			expect(shapes.filter(isBlocked)).toHaveLength(0);
		}
		expect(findPath([-1800, 0, 0], [1800, 0, 0]).length).toBeGreaterThan(0);
	});
});

test("thirty rebuilds need no more memory than two", async () => {
	const { addGround, addBox } = createLevel();
	const meshes = [addGround(3000), addBox([400, 150, 400], [0, 75, 0])];
	const module = core.Raw.Module as unknown as { _malloc(size: number): number; _free(address: number): void };
	/** Where a large block finds room: behind all that is in use. */
	const measure = () => {
		const address = module._malloc(8_000_000);
		module._free(address);
		return address;
	};
	const after: number[] = [];
	for (let round = 0; round < 30; round++) {
		// The top of the box is an isolated area, so each round builds twice and also covers the
		// release of the first result and of the volumes.
		const { plugin } = await build(meshes, { referencePosition: null });
		plugin.addObstacle({ type: "box", position: { x: 900, y: 0, z: 0 }, extent: { x: 50, y: 50, z: 50 }, angle: 0 });
		const other = new NavigationPlugin(library);
		other.readNavMesh(plugin.writeNavMesh());
		other.readTileCache(plugin.writeTileCache());
		plugin.createDebugMesh(meshes[0]!.getScene())!.dispose();
		plugin.dispose();
		other.dispose();
		// Measured after both plug-ins are disposed of, when nothing of this round should be in
		// use.
		after.push(measure());
	}
	// Holes between blocks fill up by and by. One object left behind each time would need millions.
	expect(after.at(-1)! - after[1]!).toBeLessThan(600_000);
});

test("bytes that aren't whole are refused before the library reads them", async () => {
	const { addGround } = createLevel();
	const { plugin } = await build([addGround(1000)]);
	const [navMesh, tileCache] = [plugin.writeNavMesh(), plugin.writeTileCache()];
	const other = new NavigationPlugin(library);
	// Nothing at all, the first half, data of the other kind, and the right length with the lowest
	// bit of each byte flipped.
	for (const data of [new Uint8Array(), navMesh.subarray(0, navMesh.length / 2), tileCache, navMesh.map((byte) => byte ^ 1)]) {
		expect(() => other.readNavMesh(data)).toThrow("incomplete");
	}
	expect(() => other.readTileCache(tileCache.subarray(0, 500))).toThrow("incomplete");
	// The same plug-in must still accept whole data after all the refusals, and write the tile
	// cache back byte for byte.
	other.readNavMesh(navMesh);
	other.readTileCache(tileCache);
	expect(other.writeTileCache()).toEqual(tileCache);
	expect(getWalkableAreas(other.navMesh!)).toHaveLength(1);
	other.dispose();
	// After disposal there is no mesh, and writing gives an empty array instead of an error.
	expect(other.writeNavMesh()).toHaveLength(0);
});
