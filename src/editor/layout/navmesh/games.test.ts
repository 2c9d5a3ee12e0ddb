/*
 * Checks in running games, rendered frame by frame in Node, that navigation saved by the editor
 * fits the scene it is played in. Most tests start from one yard, whose scene and navigation
 * folder are made anew, then export it and ask the game's scripts what they were given or where
 * they got to. Obstacles are the main concern: they aren't part of the saved mesh, so the game has
 * to place them from the scene and the configuration. The last two tests play no game: one
 * measures a generated mesh, the other looks at how a bundle is split.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import * as core from "@recast-navigation/core";
import * as generators from "@recast-navigation/generators";
import { build } from "esbuild";
import {
	Animation,
	AnimationGroup,
	FileReading,
	FreeCamera,
	type Mesh,
	MeshBuilder,
	PhysicsAggregate,
	PhysicsShapeType,
	StandardMaterial,
	type TransformNode,
	Vector3,
} from "korvale";
import "korvale-loaders";
import { NavigationPlugin } from "korvale-addons";
import type { Cinematic, CinematicKey, GameNavigation } from "korvale-editor-tools";
import "../../../../packages/korvale-editor-tools/src/loading/script/preload/plugins/navmesh.ts";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { makeCharacter } from "../../../../tests/support/make-character.ts";
import { attachScript, exportGame, openGame, openProject, playBoth } from "../../../../tests/support/node-game.ts";
import type { SceneEditor } from "../../../../tests/support/scene-editor.ts";
import { project, scenePath, startWithSceneFolder } from "../../../../tests/support/scene-folder.ts";
import { loadImportedSceneFile } from "../../../loader/import.ts";
import { exportProject } from "../../../project/export/export.ts";
import { createSceneLink } from "../../../project/load/scene-link.ts";
import { toMaterialText } from "../../../project/material-files.ts";
import { saveScene } from "../../../project/save/scene.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { generateNavMesh } from "./generate/generate-nav-mesh.ts";
import { getStaticMeshes } from "./meshes.ts";
import { placeObstacles } from "./obstacles.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));
vi.mock("../../../project/progress.tsx", () => import("../../../../tests/support/progress.ts"));
// Node has no animation frames, so a timer runs the callback.
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

// The WebAssembly of Recast has to be loaded before the first navigation mesh is made.
beforeAll(() => core.init());
startWithSceneFolder();
// Both are shared by the whole module, so what one test sets would reach the next.
afterEach(() => {
	FileReading.read = null;
	projectConfiguration.path = null;
});

const folder = "assets/yard.navmesh";
const library = { ...core, ...generators };

/** A scene with a ground, a crate across the path, and a guard with a script that names the navigation mesh. */
async function createYard() {
	const window = openProject();
	const { scene } = window;
	// Reaches from -1000 to 1000 on both axes.
	const ground = MeshBuilder.CreateGround("ground", { width: 2000, height: 2000 }, scene);
	// Covers z from -450 to 450, so the straight way along z = 0 is blocked and a way round has to
	// go beyond 450.
	const crate = MeshBuilder.CreateBox("crate", { width: 100, height: 100, depth: 900 }, scene);
	// Half its height, so that it stands on the ground.
	crate.position.y = 50;
	const guard = MeshBuilder.CreateBox("guard", { size: 40 }, scene);
	guard.position.x = -800;
	await attachScript(guard, "guard.ts", { walk: { type: "asset", value: folder } });

	const plugin = new NavigationPlugin(library);
	plugin.generate = (meshes, parameters) => generateNavMesh(library, meshes, parameters, null);
	const staticMeshes = [{ id: ground.id, enabled: true }];
	// Only the ground goes in. The crate is left to the obstacles, or it could never be taken out
	// of the way later.
	await plugin.createNavMesh(getStaticMeshes(scene, staticMeshes), { cs: 10, ch: 1, walkableRadius: 2 });
	// Written before the crate is placed, so the files hold the yard without it.
	const [navMesh, tileCache] = [plugin.writeNavMesh(), plugin.writeTileCache()];
	const obstacleMeshes = [{ id: crate.id, enabled: true, type: "box" as const }];
	// The entries placed here are the same objects that go into config.json below. The display
	// meshes aren't wanted, and would stay behind in the yard's scene.
	for (const { mesh } of placeObstacles(scene, plugin, obstacleMeshes, true, () => {})) {
		mesh!.dispose(false, true);
	}
	plugin.dispose();
	await mkdir(join(project(), folder), { recursive: true });
	await writeFile(join(project(), folder, "config.json"), JSON.stringify({ staticMeshes, obstacleMeshes }));
	await writeFile(join(project(), folder, "navmesh.bin"), navMesh);
	await writeFile(join(project(), folder, "tilecache.bin"), tileCache);
	return window;
}

/** As a user writes it. */
class Guard {
	walk!: GameNavigation;
	/**
	 * The greatest distance from the line z = 0 since the last departure, which tells a way round
	 * from a straight one.
	 */
	farthest = 0;
	private path: { x: number; z: number }[] = [];

	constructor(private readonly mesh: Mesh) {}

	onStart() {
		this.go(800);
	}

	private go(x: number) {
		this.farthest = 0;
		this.path = this.walk.navMeshQuery!.computePath(this.mesh.position, { x, y: 0, z: 0 }).path;
	}

	onUpdate() {
		const [next] = this.path;
		if (next) {
			const { position } = this.mesh;
			const left = new Vector3(next.x - position.x, 0, next.z - position.z);
			// A corner counts as reached within 20 units, which is more than the step of 15, so
			// the guard can't swing back and forth across it. From 22 units away, one step leaves
			// 7, and the next frame goes on to the following corner.
			left.length() < 20 ? this.path.shift() : position.addInPlace(left.normalize().scale(15));
			this.farthest = Math.max(this.farthest, Math.abs(position.z));
		}
	}

	goBackWithoutCrate() {
		// The shape is read first, since it is needed to add the crate again after its removal.
		const crate = this.mesh.getScene().getMeshByName("crate")!;
		// It was away once before, and came back.
		const { shape } = this.walk.getObstacle(crate)!;
		this.walk.removeObstacle(this.walk.getObstacle(crate)!);
		this.walk.addObstacle(shape);
		// Asks by the mesh again, although only the shape was added: the crate must still be found
		// by it after coming back.
		this.walk.removeObstacle(this.walk.getObstacle(crate)!);
		this.go(-800);
	}
}

test("a guard finds the way round the crate, in the exported scene and in a packed project", async () => {
	const guards: Guard[] = [];
	const module = {
		default: class extends Guard {
			constructor(mesh: Mesh) {
				super(mesh);
				// The newest comes first, so that the test below gets the guard of the game now
				// running, not that of the game before.
				guards.unshift(this);
			}
		},
	};
	await playBoth(await createYard(), { "guard.ts": module }, (game, mode) => {
		const [guard] = guards;
		const { position } = game.getMeshByName("guard")!;
		const walk = () => {
			// 300 steps of 15 units are 4500, ample for a way of less than 2000 round the crate.
			for (let frame = 0; frame < 300; frame++) {
				game.render();
			}
			// The guard stops up to 20 units short of its goal, and rounding to hundreds hides
			// that: 785 becomes 8. The crate ends at 450, so only a way round it goes farther.
			return [mode, Math.round(position.x / 100), guard!.farthest > 450];
		};
		expect(walk()).toEqual([mode, 8, true]);
		guard!.goBackWithoutCrate();
		expect(walk()).toEqual([mode, -8, false]);
	});
	// Ended with their games.
	expect(guards.map(({ walk }) => walk.navMesh)).toEqual([null, null]);
});

/** How far paths across the yard lead round, in both games. */
async function findDetours(window: SceneEditor, ...positions: number[]): Promise<number[][]> {
	let walk: GameNavigation;
	class Guide {
		/**
		 * Hands the navigation out to the function around it as soon as the game assigns it.
		 */
		set walk(value: GameNavigation) {
			walk = value;
		}
	}
	const detours: number[][] = [];
	await playBoth(window, { "guard.ts": { default: Guide } }, () => {
		const paths = positions.map((z) => walk.navMeshQuery!.computePath({ x: -800, y: 0, z }, { x: 800, y: 0, z }).path);
		// The largest sideways distance from the straight line, in hundreds. A path along z = 300
		// that has to pass at z = 30 strays by 270, which gives 3.
		detours.push(paths.map((path, index) => Math.round(Math.max(...path.map(({ z }) => Math.abs(z - positions[index]!))) / 100)));
	});
	return detours;
}

test("a crate stands in the way where the scene has it, not where it was when the navigation mesh was saved", async () => {
	const yard = await createYard();
	const crate = yard.scene.getMeshByName("crate")!;
	// The crate now covers z from 50 to 950, so the path at -300 is free and the one at 300 has to
	// pass below 50. Where it was saved, from -450 to 450, it would block both.
	crate.position.z = 500;
	expect(await findDetours(yard, -300, 300)).toEqual([
		[0, 3],
		[0, 3],
	]);
	crate.setEnabled(false);
	const none = [
		[0, 0],
		[0, 0],
	];
	expect(await findDetours(yard, -300, 300)).toEqual(none);
	// Its entry is still in config.json, and must not bring it back.
	crate.dispose();
	expect(await findDetours(yard, -300, 300)).toEqual(none);
});

test("a scene that links to the yard finds the crate where the yard has it, wherever the link stands", async () => {
	const { editor, scene } = await createYard();
	// Moved after the navigation files were written, so these still have it at 0.
	scene.getMeshByName("crate")!.position.z = 500;
	const yard = join(project(), "assets/yard.scene");
	await mkdir(yard);
	await saveScene(editor, project(), yard);
	const window = openProject();
	const link = await createSceneLink(window.editor, yard);
	// The paths are still asked for at -300 and 300, so they are in the yard's own coordinates. If
	// the link's position were added to the crate, it would stand at 2500, beyond the ground, and
	// block nothing.
	link!.position.z = 2000;
	expect(await findDetours(window, -300, 300)).toEqual([
		[0, 3],
		[0, 3],
	]);
});

test("a crate that the yard itself links to stands in the way where the link has it", async () => {
	const store = openProject();
	const crate = MeshBuilder.CreateBox("linked crate", { size: 200 }, store.scene);
	const scene = join(project(), "assets/store.scene");
	await mkdir(scene);
	await saveScene(store.editor, project(), scene);
	const yard = await createYard();
	// The linked crate, 200 wide, now covers z from 400 to 600. In the store it is at 0, where it
	// wouldn't touch the path at 500.
	(await createSceneLink(yard.editor, scene))!.position.z = 500;
	const config = join(project(), folder, "config.json");
	const { obstacleMeshes, ...others } = JSON.parse(await readFile(config, "utf8"));
	// Without any stored transform, so the game can only learn from the scene where this crate is.
	const linked = { id: crate.id, enabled: true, type: "box" };
	await writeFile(config, JSON.stringify({ ...others, obstacleMeshes: [linked, ...obstacleMeshes] }));
	// The yard's own crate ends at 450 and leaves this path free. Getting round the linked one
	// takes 100 and a little clearance, which rounds to 1.
	expect(await findDetours(yard, 500)).toEqual([[1], [1]]);
});

/** Reports, beside its own link, what it got and what happened around it. */
class Keeper {
	walk!: GameNavigation;
	glow!: StandardMaterial;
	film!: Cinematic;
	opening!: AnimationGroup;

	constructor(private readonly mesh: Mesh) {}

	describe(): unknown {
		const { parent: link } = this.mesh;
		// In the town each name occurs once per link, so only a mesh with the same parent is from
		// the same yard. Played alone, the yard has no link and the parent is null for all.
		const near = (name: string) => this.mesh.getScene().meshes.find((mesh) => mesh.name === name && mesh.parent === link)!;
		// Takes the link's position off again, so that yards in different places give equal
		// answers.
		const inYard = (point: Vector3) =>
			(link ? point.subtract((link as TransformNode).getAbsolutePosition()) : point).asArray().map(Math.round);
		const [aim] = this.film.tracks;
		const ownMaterial = this.mesh.material === this.glow;
		return {
			ownMaterial,
			hasDoor: this.walk.getObstacle(near("crate")) !== null,
			looksAt: inYard((aim!.keyFrameAnimations![0] as CinematicKey).value as Vector3),
			ownCamera: (aim!.node as unknown as FreeCamera).parent === link,
			ownOpening: this.opening.targetedAnimations[0]!.target === near("crate"),
			fallen: inYard(near("ball").getAbsolutePosition()),
		};
	}
}

test("each of forty linked yards does in the town what it does alone, and the town's geometry is no larger than that of one", async () => {
	const { editor, scene } = await createYard();
	const guard = scene.getMeshByName("guard")!;
	const ground = scene.getMeshByName("ground") as Mesh;
	const crate = scene.getMeshByName("crate") as Mesh;
	const ball = MeshBuilder.CreateSphere("ball", { diameter: 100 }, scene);
	// Clear of the crate, which ends at 450. With a radius of 50, the ball comes to rest at a
	// height of 50.
	ball.position.set(0, 300, 800);
	ground.physicsAggregate = new PhysicsAggregate(ground, PhysicsShapeType.BOX);
	ball.physicsAggregate = new PhysicsAggregate(ball, PhysicsShapeType.SPHERE, { mass: 1 });
	guard.material = new StandardMaterial("glow", scene);
	const camera = new FreeCamera("eye", new Vector3(0, 100, -500), scene);
	const opening = new AnimationGroup("open", scene);
	// Aims at this crate, so each linked yard needs a group of its own that aims at its own crate.
	opening.addTargetedAnimation(new Animation("turn", "rotation.y", 30, Animation.ANIMATIONTYPE_FLOAT), crate);
	const key = { type: "key", frame: 0, value: [0, 50, 0] };
	const film = { tracks: [{ node: camera.id, propertyPath: "target", keyFrameAnimations: [key] }] };
	await writeFile(join(project(), "assets/aim.cinematic"), JSON.stringify(film));
	await writeFile(join(project(), "assets/glow.material"), toMaterialText(guard.material));
	await attachScript(guard, "keeper.ts", {
		walk: { type: "asset", value: folder },
		glow: { type: "asset", value: "assets/glow.material" },
		film: { type: "asset", value: "assets/aim.cinematic" },
		opening: { type: "entity", value: "open" },
	});
	const yard = join(project(), "assets/yard.scene");
	await mkdir(yard);
	expect(await saveScene(editor, project(), yard)).toBe(true);

	const play = async (path: string) => {
		const keepers: Keeper[] = [];
		const module = {
			default: class extends Keeper {
				constructor(mesh: Mesh) {
					super(mesh);
					keepers.push(this);
				}
			},
		};
		const game = await openGame(path, { "keeper.ts": module });
		// Every frame advances by the same time, so how far the ball falls in 200 frames doesn't
		// depend on the speed of the machine.
		game.useConstantAnimationDeltaTime = true;
		for (let frame = 0; frame < 200; frame++) {
			game.render();
		}
		const told = keepers.map((keeper) => keeper.describe());
		game.dispose();
		// The entries in the exported scene's folder are counted, so a copy of the geometry for
		// each link would show as a higher number.
		const files = await readdir(join(project(), "public/scene", basename(path, ".scene")), { withFileTypes: true });
		return { told, geometry: files.map(({ name }) => name).length };
	};
	await exportProject(editor, { noDialog: true, noProgress: true });
	// The window now passes for one that has the yard open, so that the second export is the
	// yard's, which is played alone below.
	editor.layout.preview.loadedScenePath = yard;
	Object.assign(editor.state, { lastOpenedScenePath: yard });
	await exportProject(editor, { noDialog: true, noProgress: true });
	const alone = await play(yard);
	expect(alone.told).toEqual([
		{ ownMaterial: true, hasDoor: true, looksAt: [0, 50, 0], ownCamera: true, ownOpening: true, fallen: [0, 50, 800] },
	]);

	const town = openProject();
	for (let index = 0; index < 40; index++) {
		const link = (await createSceneLink(town.editor, yard))!;
		// Eight in a row, 3000 apart, which leaves 1000 between yards of 2000. Index 10 is in
		// column 2 of row 1, at x = 6000 and z = 3000.
		link.position.set((index % 8) * 3000, 0, Math.floor(index / 8) * 3000);
	}
	await exportGame(town.editor);
	const together = await play(scenePath());
	expect(together.told).toEqual(Array.from({ length: 40 }, () => alone.told[0]));
	expect(together.geometry).toBe(alone.geometry);
}, 120_000);

test("an imported model is walked on from above", async () => {
	const { editor, scene } = openProject();
	await writeFile(join(project(), "assets/statue.glb"), makeCharacter());
	// The copy has a buffer of exactly its own size, while a Node buffer may be a view into a
	// larger one.
	FileReading.read = async (path) => new Uint8Array(await readFile(path)).buffer;
	const { meshes } = (await loadImportedSceneFile(scene, join(project(), "assets/statue.glb"), editor))!;
	const root = meshes.find(({ parent }) => !parent)!;
	root.scaling.scaleInPlace(20);
	const { max } = root.getHierarchyBoundingVectors();
	const entries = meshes.map(({ id }) => ({ id, enabled: true }));
	const { navMesh } = await generateNavMesh(library, getStaticMeshes(scene, entries), { cs: 10, ch: 1, maxObstacles: 10 }, null);
	const [positions] = core.getNavMeshPositionsAndIndices(navMesh);
	// Positions are triples of x, y and z, so every index with remainder 1 is a height.
	const highest = positions.reduce((highest, value, at) => (at % 3 === 1 ? Math.max(highest, value) : highest), 0);
	// Recast walks only on triangles that face up. If the import had turned them over, the mesh
	// wouldn't reach the model's top.
	expect(highest / max.y).toBeCloseTo(1, 2);
});

test("a game loads nothing of the navigation library before a script names a navigation mesh", async () => {
	// The bundle stays in memory. With splitting, what is imported dynamically gets chunks of its
	// own, and the metafile tells which chunk imports which.
	const { metafile } = await build({
		stdin: {
			contents: `import "korvale-editor-tools"; import "korvale-editor-tools/loading/script/preload/plugins/navmesh";`,
			resolveDir: import.meta.dirname,
		},
		bundle: true,
		splitting: true,
		format: "esm",
		outdir: "game",
		write: false,
		metafile: true,
		external: ["node:*"],
		logLevel: "error",
	});
	const loaded = new Set<string>();
	const load = (name: string) => {
		// Chunks may import each other, so each is visited once.
		if (!loaded.has(name)) {
			loaded.add(name);
			for (const { path, kind } of metafile.outputs[name]!.imports) {
				// Follows static imports only, since a dynamic one isn't loaded until the code
				// asks for it. External modules have no output and are passed over.
				kind === "import-statement" && metafile.outputs[path] && load(path);
			}
		}
	};
	load("game/stdin.js");
	const isNavigation = (name: string) => Object.keys(metafile.outputs[name]!.inputs).some((path) => /recast|korvale-addons/.test(path));
	const all = Object.keys(metafile.outputs);
	// The first value proves that the library is in the bundle at all. Without it, the second
	// would also hold if the pattern matched nothing.
	expect([all.some(isNavigation), [...loaded].some(isNavigation)]).toEqual([true, false]);
});
