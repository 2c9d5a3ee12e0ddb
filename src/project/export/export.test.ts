/*
 * Runs exports of a project with objects of every kind and checks the files below public, the
 * console lines, and the scene that a game loads from them. The shell, the progress display and
 * the start of other programs are replaced, but the files are real. A test usually opens the
 * project, changes the scene or the assets, runs the export and reads the result. Through
 * shell.beforeChange, tests watch changes to files or let one fail by throwing. The reader in
 * FileReading and the list of started programs are shared by the tests, and are reset after each.
 */
import { execFileSync } from "node:child_process";
import { existsSync, statSync } from "node:fs";
import { mkdir, readdir, readFile, rename, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
	FileReading,
	Light,
	type Mesh,
	type Node,
	NullEngine,
	type ParticleSystem,
	type PBRMaterial,
	type PlainRecord,
	Scene,
	type ShaderMaterial,
	Texture,
	type TileBuffer,
} from "korvale";
import { loadScene } from "korvale-editor-tools";
import sharp from "sharp";
import { afterEach, expect, test, vi } from "vitest";
import { files, shell } from "../../../tests/support/file-shell.ts";
import {
	compare,
	createScene,
	openScene,
	project,
	readFolder,
	scenePath,
	startWithOpenProject,
	trouble,
	untilNewerThan,
} from "../../../tests/support/scene-folder.ts";
import { loadImportedSceneFile } from "../../loader/import.ts";
import "korvale-loaders";
import type { SpriteManagerNode } from "../../kinds/sprites/sprite-manager-node.ts";
import type { SpriteMapNode } from "../../kinds/sprites/sprite-map-node.ts";
import { findLightCluster, type LightCluster } from "../../tools/light/cluster.ts";
import { withProjectLock } from "../../tools/project-lock.ts";
import { toast } from "../../ui/toaster.tsx";
import { recordMoves } from "../moves/asset-moves.ts";
import { lockFileName } from "../scene-lock.ts";
import { type ExportOptions, exportProject, exportSavedScene, waitForRunningExport } from "./export.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));
// The callback runs on a timer, so code that waits for a frame goes on without a browser.
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

/** Programs that the export has started. */
const runs: string[][] = [];
vi.mock("../../tools/process.ts", () => ({
	async executeAsync(program: string, args: string[]) {
		runs.push([program, ...args]);
		// The last argument is taken for the output path. A file must appear there, since tests
		// look for the compressed pictures by name.
		await writeFile(args.at(-1)!, "compressed");
	},
}));

startWithOpenProject();
afterEach(() => {
	FileReading.read = null;
	// Emptied in place, since the replaced executeAsync keeps adding to this same array.
	runs.length = 0;
});

/** The scene of every kind in a project that can be exported. */
async function openEveryKind() {
	await createScene();
	const window = await openScene();
	Object.assign(window.editor.state, { projectPath: join(project(), "project.kvleditor"), lastOpenedScenePath: scenePath() });
	// The given options come last, so a test can override the two defaults.
	const run = (options: ExportOptions = {}) => exportProject(window.editor, { noDialog: true, noProgress: true, ...options });
	return { ...window, run };
}

const readExported = async (): Promise<PlainRecord> => JSON.parse(await readFile(join(project(), "public/scene/main.korvale"), "utf8"));

async function playExported(): Promise<Scene> {
	// Copying into a new array gives a buffer of exactly the file's length. The one behind a Node
	// buffer may be a larger pool that other data shares.
	FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;
	const scene = new Scene(new NullEngine());
	await loadScene(`${project()}/public/scene/`, "main.korvale", scene);
	return scene;
}

test("saves during an export share the next one, and a window that closes waits for it", async () => {
	const { editor } = await openEveryKind();
	let count = 0;
	const isWriting = new Promise<void>((resolve) => {
		// Each export writes main.korvale once, so the number of these changes is the number of
		// exports.
		shell.beforeChange = (_, path) => {
			if (path.endsWith("main.korvale")) {
				count++;
				resolve();
			}
		};
	});
	exportSavedScene(editor);
	// The saves below must fall into a running export. Without this wait, they could come before
	// it has begun to write.
	await isWriting;
	for (let save = 0; save < 3; save++) {
		exportSavedScene(editor);
	}
	await waitForRunningExport();
	// Four calls give two exports: the first, and one that the three later saves share.
	expect(count).toBe(2);
	// Exports wait for this lock, too. Once it was held and released, an export that was still
	// queued would have had its chance to raise the count.
	await withProjectLock(project(), "build", async () => {});
	expect(count).toBe(2);

	// Another window builds the project: the export waits, and this window may close.
	await withProjectLock(project(), "build", async () => {
		exportSavedScene(editor);
		// This has to return while the lock is still held. If it waited for the export, neither
		// could ever end, since the lock is only released after this callback.
		await waitForRunningExport();
		expect(count).toBe(2);
	});
	// The wait above did not cover this export, which starts at some time after the release, so
	// the count is polled.
	await expect.poll(() => count).toBe(3);
	await waitForRunningExport();
});

const names = (records: PlainRecord[]) => records.map(({ name }) => name).sort();

/** Where each node is and what it is made of. */
function describe(scene: Scene) {
	const nodes: Node[] = [...scene.transformNodes, ...scene.meshes, ...scene.cameras, ...scene.lights];
	// Objects of these two classes are left out of the comparison. The clustered lights have a
	// test of their own.
	const wanted = nodes.filter((node) => !["EditorCamera", "ClusteredLightContainer"].includes(node.getClassName()));
	const entries = wanted.map((node): [string, object] => {
		const { material, skeleton, morphTargetManager } = node as Partial<Mesh>;
		// Forces a fresh matrix, since nothing has to be rendered between a change of the scene
		// and this look at it.
		node.computeWorldMatrix(true);
		// Rounding to two decimals hides small differences between numbers that were stored and
		// read again. Adding 0 turns a negative zero into a plain one: -0.001 rounds to -0, which
		// toEqual would not accept as 0.
		const transform = [...node.getWorldMatrix().m].map((value) => Math.round(value * 100) / 100 + 0);
		return [
			node.id,
			{
				parent: node.parent?.id,
				isEnabled: node.isEnabled(false),
				transform,
				vertices: (node as Partial<Mesh>).getTotalVertices?.(),
				levels: (node as Partial<Mesh>).getLODLevels?.().map(({ distanceOrScreenCoverage, mesh }) => [distanceOrScreenCoverage, mesh?.id]),
				material: node.metadata?.isCollisionMesh ? undefined : material?.id,
				bones: skeleton?.bones.length,
				targets: morphTargetManager?.numTargets,
				body: (node as Partial<Mesh>).physicsAggregate?.shape.type,
			},
		];
	});
	// Sorted by id, so that neither the order in the scene nor that in the file matters, and two
	// results can also be compared as text.
	return Object.fromEntries(entries.sort(([a], [b]) => a.localeCompare(b)));
}

test("a game finds every kind of object as it is in the editor, and nothing that is kept out", async () => {
	const { scene, lines, run } = await openEveryKind();
	// Kept as text, so that later changes to the scene can't reach it. The comparison at the end
	// shows that exporting leaves the editor's scene as it was.
	const before = JSON.stringify(describe(scene));
	const hidden = scene.getTransformNodeByName("Empty parent")!;
	hidden.metadata = { doNotSerialize: true };
	// The mesh itself is not marked. It must be kept out because its parent is.
	scene.getMeshByName("Morphed")!.parent = hidden;
	expect(await run({ sceneOnly: true })).toBe(true);
	expect(trouble(lines)).toEqual([]);
	const game = describe(await playExported());
	expect(game).not.toHaveProperty("empty-parent");
	expect(game).not.toHaveProperty("morphed");

	scene.getMeshByName("Morphed")!.parent = null;
	hidden.metadata = {};
	expect(await run({ sceneOnly: true })).toBe(true);
	// With the mark and the parent taken back, the game has to match the editor in every property
	// that describe lists.
	expect(describe(await playExported())).toEqual(describe(scene));
	expect(JSON.stringify(describe(scene))).toBe(before);

	// What only a removed mesh used is no weight in a game.
	const { morphTargetManagers, materials } = await readExported();
	expect([morphTargetManagers.length, names(materials)]).toEqual([1, ["Paint", "Wood"]]);
	scene.removeMesh(scene.getMeshByName("Morphed")!);
	scene.removeMesh(scene.getMeshByName("Ground")!);
	// The filter makes a new list, so removing meshes from the scene during the loop skips none of
	// them.
	for (const mesh of scene.meshes.filter(({ material }) => material?.name === "Paint")) {
		scene.removeMesh(mesh);
	}
	expect(await run({ sceneOnly: true })).toBe(true);
	const rest = await readExported();
	// The morphed mesh took the only morph target manager with it, and the painted meshes took
	// "Paint". Only "Wood" is still worn.
	expect([rest.morphTargetManagers, names(rest.materials), rest.multiMaterials]).toEqual([[], ["Wood"], []]);
});

/** For each light with shadows, whether the tiles of the meadow cast one. */
function listShadowsOfMeadow(scene: Scene): (boolean | undefined)[] {
	const plane = scene.getMeshByName("Meadow:output")!;
	const generators = scene.lights.flatMap((light) => [...(light.getShadowGenerators()?.values() ?? [])]);
	// One entry for each shadow generator. It is undefined if there is no shadow map or list,
	// which a test that expects true rejects as well.
	return generators.map((generator) => generator.getShadowMap()?.renderList?.includes(plane));
}

test("the clustered lights keep every setting, in the game and when the scene is opened again", async () => {
	const { scene, run, save } = await openEveryKind();
	const findCluster = (scene: Scene) => findLightCluster(scene)! as LightCluster & Record<string, number>;
	const cluster = findCluster(scene);
	// A plain light in a scene of its own, only to tell which properties all lights have. What the
	// cluster has beyond these are its settings.
	const light = new Light("plain", new Scene(new NullEngine()));
	// Read from the object, so that one that somebody adds is looked at without a line here.
	const settings = Object.keys(cluster).filter((name) => !(name in light));
	const read = (scene: Scene) => [findCluster(scene).isEnabled(), ...settings.map((name) => [name, findCluster(scene)[name]])];
	for (const name of settings) {
		// Every setting moves away from its present value. One that is lost on the way would come
		// back with another number and be noticed. This requires that all of them are numbers.
		cluster[name]! += 1;
	}
	cluster.setEnabled(false);
	const edited = read(scene);

	await run({ sceneOnly: true });
	expect(read(await playExported())).toEqual(edited);
	await save();
	expect(read((await openScene()).scene)).toEqual(edited);
	// Older files don't tell whether they are on.
	const file = join(scenePath(), "config.json");
	const { clusteredLight, ...rest } = JSON.parse(await readFile(file, "utf8"));
	// JSON.stringify leaves out properties that are undefined, so the file has no isEnabled at
	// all, like an older one.
	await writeFile(file, JSON.stringify({ ...rest, clusteredLight: { ...clusteredLight, isEnabled: undefined } }));
	// Without the entry, the lights count as on, though they were off when saved. The first value
	// is therefore true, and the other settings must be unchanged.
	expect(read((await openScene()).scene)).toEqual([true, ...edited.slice(1)]);
});

test("a sprite map shows the tiles of the project's atlas and casts shadows: in its game, and when the scene is opened again", async () => {
	const { scene, run, save } = await openEveryKind();
	const frame = { x: 0, y: 0, w: 1, h: 1 };
	const atlas = { frames: { grass: { frame }, stone: { frame } }, meta: { image: "tiles.png" } };
	await writeFile(join(project(), "assets/tiles.json"), JSON.stringify(atlas));
	await sharp({ create: { width: 1, height: 1, channels: 3, background: "red" } }).toFile(join(project(), "assets/tiles.png"));
	FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;
	const meadow = scene.getNodeById("meadow") as SpriteMapNode;
	await meadow.buildFromAbsolutePath(join(project(), "assets/tiles.json"), undefined, undefined, undefined, `${project()}/`);
	await run();
	const game = await playExported();
	const plane = game.getMeshByName("Meadow:output")!;
	// The number of meshes is compared, too, so that the plane with the tiles is not in the game
	// twice: once as exported and once as built by the map.
	expect([plane.parent?.id, plane.scaling.x, game.meshes.length]).toEqual(["meadow", 100, scene.meshes.length]);
	const [layer] = (plane.material as ShaderMaterial).uniforms.get("tileMaps") as TileBuffer[];
	expect(layer!.cells).toEqual(meadow.tileMaps![0]!.cells);
	expect(listShadowsOfMeadow(game)).toEqual([true, true, true]);

	await save();
	const saved = await readFolder();
	const reopened = await openScene();
	// The map goes on loading after the scene has opened, so the shadow lists are looked at only
	// when it is done.
	await (reopened.scene.getNodeById("meadow") as SpriteMapNode).whenLoaded();
	expect(listShadowsOfMeadow(reopened.scene)).toEqual([true, true, true]);
	await reopened.save();
	// Saving the reopened scene must not change a file. Otherwise, opening and saving alone would
	// show up as an edit.
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("games learn how large a picture is, however slowly it loads in the editor", async () => {
	const { scene, run } = await openEveryKind();
	const image = sharp({ create: { width: 8, height: 4, channels: 3, background: "red" } });
	await image.png().toFile(join(project(), "assets/slow.png"));
	// No read ever ends, so the texture in the editor can't know its size. The 8 x 4 in the record
	// must come from another look at the file.
	FileReading.read = () => new Promise(() => {});
	Object.assign(scene.getMaterialById("paint")!, { diffuseTexture: new Texture("assets/slow.png", scene) });
	await run({ sceneOnly: true });
	const { materials } = await readExported();
	const [paint] = materials.filter(({ id }: PlainRecord) => id === "paint");
	expect(paint.diffuseTexture.metadata).toEqual({ baseSize: { width: 8, height: 4 } });
});

test("a second export writes only what has changed", async () => {
	const { scene, run } = await openEveryKind();
	await writeFile(join(project(), "assets/notes.json"), "{}");
	await run();
	const first = await readFolder(join(project(), "public"));
	const written: string[] = [];
	shell.beforeChange = (operation, path) => {
		// Folders and the lock file are left out, since an export may touch them even when nothing
		// has changed.
		if (operation !== "files.createFolder" && !path.endsWith(lockFileName)) {
			written.push(path.slice(project().length));
		}
	};
	// A position is part of the scene's record and not of the geometry, so no geometry file may be
	// written again.
	scene.getMeshByName("Twin")!.position.x = 5;
	await run();
	expect(written).toEqual(["/public/scene/main.korvale", "/.kvleditor/games/main.json"]);
	// An unchanged file must not only be left unwritten. It must also not be taken for a leftover
	// and removed.
	expect(Object.keys(await readFolder(join(project(), "public")))).toEqual(Object.keys(first));
});

test("browsers are told which geometry has changed, since its file keeps its name", async () => {
	const { scene, run } = await openEveryKind();
	const readVersions = async () =>
		new Map((await readExported())["meshes"].map(({ name, delayLoadingVersion }: PlainRecord) => [name, delayLoadingVersion]));
	await run();
	const before = await readVersions();
	const mesh = scene.getMeshByName("Box") as Mesh;
	mesh.setVerticesData(
		"position",
		mesh.getVerticesData("position")!.map((value) => value * 2),
	);
	await run();
	const after = await readVersions();
	// Only the box was edited, but both names are expected: the twin shares its geometry. All
	// other versions must stay, or browsers would load unchanged geometry again.
	expect([...after].filter(([name, version]) => version !== before.get(name)).map(([name]) => name)).toEqual(["Box", "Twin"]);
});

test("a geometry that can't be written stays in the scene's file, and no success is told", async () => {
	const { scene, lines, run } = await openEveryKind();
	shell.beforeChange = (_, path) => {
		// Only this one file fails, so the rest of the export has to go on and still write the
		// scene.
		if (path.endsWith("sphere-geometry.korvalebinarymeshdata")) {
			throw new Error("the disk is full");
		}
	};
	expect(await run()).toBe(false);
	expect(lines).toContain("error: Export: Failed to write geometry for mesh Sphere: the disk is full");
	// The sphere has no file of its own now. The game can only have the right number of vertices
	// if they are in main.korvale.
	expect((await playExported()).getMeshByName("Sphere")!.getTotalVertices()).toBe(scene.getMeshByName("Sphere")!.getTotalVertices());
});

test("a scene that is not completely loaded, or has the name of the assets, leaves the last export as it was", async () => {
	const { editor, lines, run } = await openEveryKind();
	await run();
	const before = await readFolder(join(project(), "public"));
	// Without a path here, the scene counts as not completely loaded, and exporting it could
	// replace a whole game by a part.
	editor.layout.preview.loadedScenePath = null;
	expect(await run()).toBe(false);
	// A scene's geometry goes to a folder with its name beside main.korvale. For this name, that
	// would be the folder where the copies of the assets are.
	const path = join(project(), "assets/assets.scene");
	editor.layout.preview.loadedScenePath = path;
	Object.assign(editor.state, { lastOpenedScenePath: path });
	expect(await run()).toBe(false);
	expect(await readFolder(join(project(), "public"))).toEqual(before);
	expect(trouble(lines).filter((line) => line.includes("export"))).toEqual([
		expect.stringContaining("is not completely loaded"),
		expect.stringContaining('can\'t be exported under the name "assets"'),
	]);
});

test("a scene that ends while it is exported leaves the last export as it was, without a complaint", async () => {
	const { scene, lines, run } = await openEveryKind();
	await run();
	const before = await readFolder(join(project(), "public"));
	// Gives the export something to write. Without a change, the files would be the same even if
	// it had not stopped.
	scene.getMeshByName("Twin")!.position.x = 5;
	const serialize = scene.getMeshByName("Sphere")!.serialize;
	// A function of its own "this", since the original has to be applied to the mesh. The
	// microtask disposes of the scene after this call has returned, in the middle of the export
	// but not within the serialization of the sphere.
	scene.getMeshByName("Sphere")!.serialize = function (...values) {
		queueMicrotask(() => scene.dispose());
		return serialize.apply(this, values);
	};
	const said = lines.length;
	expect(await run({ sceneOnly: true })).toBe(false);
	expect(await readFolder(join(project(), "public"))).toEqual(before);
	// Only lines since the second export began count. The first one may have told something.
	expect(lines.slice(said)).toEqual([]);
});

test("scenes that games can't tell apart are named", async () => {
	const { lines, run } = await openEveryKind();
	// The game's name ends at the first dot, so "main.old.scene" becomes "main", like the open
	// scene.
	await mkdir(join(project(), "assets/old/main.old.scene"), { recursive: true });
	await writeFile(join(project(), "assets/old/main.old.scene/config.json"), "{}");
	await run();
	expect(lines).toContain(
		'warn: "assets/main.scene" and "assets/old/main.old.scene" have the same name in the game, "main": each export replaces the other.',
	);
});

test("a picture that was changed has no smaller ones of the version before, also if they aren't made anew", async () => {
	const { run } = await openEveryKind();
	const original = join(project(), "assets/wall.png");
	const own = join(project(), "assets/wall_8_8.png");
	const folder = join(project(), "public/scene/assets");
	const paint = async (background: string) => {
		const image = sharp({ create: { width: 64, height: 64, channels: 3, background } });
		await writeFile(original, await image.png().toBuffer());
	};
	await paint("red");
	// A picture of the user's that is merely named like a smaller version. It has to survive the
	// cleaning below.
	await writeFile(own, await readFile(original));
	await run({ optimize: true });
	const listNames = async () => (await readdir(folder)).filter((name) => /^wall_\d+_\d+\.png$/.test(name)).sort();
	// From 64 x 64, the export makes 32 x 32 and 16 x 16. The one with 8 x 8 is the copy of the
	// user's own file.
	expect(await listNames()).toEqual(["wall_16_16.png", "wall_32_32.png", "wall_8_8.png"]);
	// The second picture needs a later date than the first, by which the export can see that it
	// has changed.
	await untilNewerThan(original);
	await paint("blue");
	await run();
	// This export makes no smaller pictures, but those of the red one must go, or a game could
	// show the old look at a distance.
	expect(await listNames()).toEqual(["wall_8_8.png"]);
});

test("a smaller picture that could not be brought up to date is made by the next export", async () => {
	const { run } = await openEveryKind();
	const original = join(project(), "assets/wall.png");
	const smaller = join(project(), "public/scene/assets/wall_32_32.png");
	const paint = async (background: string) => {
		await writeFile(
			original,
			await sharp({ create: { width: 64, height: 64, channels: 3, background } })
				.png()
				.toBuffer(),
		);
		// Dates are set by hand, each 10 seconds after the last. The two pictures thus differ in
		// date without any waiting, and both dates are still in the past.
		await utimes(original, new Date(), new Date((lastChange += 10_000)));
	};
	let lastChange = Date.now() - 60_000;
	// The picture has one color, so the three bytes of its first pixel are enough.
	const readColor = async () => [...(await sharp(smaller).raw().toBuffer()).subarray(0, 3)];
	await paint("red");
	await run({ optimize: true });
	await paint("blue");
	shell.beforeChange = (_, path) => {
		// Only the smaller picture fails. The original can be copied, so its copy may be up to
		// date while this one is not.
		if (path.endsWith("wall_32_32.png")) {
			throw new Error("The disk is full.");
		}
	};
	await run({ optimize: true });
	expect(await readColor()).toEqual([255, 0, 0]);
	shell.beforeChange = () => {};
	// The original has not changed since the failed export. An export that only compared the
	// original with its copy would leave the red picture there.
	await run({ optimize: true });
	expect(await readColor()).toEqual([0, 0, 255]);
});

test.each(["ogg", "bmp", "cinematic", "material"])(
	"a file (.%s) that has taken the name of another one of the same date replaces it in the game",
	async (kind) => {
		const { run } = await openEveryKind();
		const [old, other] = [`old.${kind}`, `other.${kind}`].map((name) => join(project(), "assets", name)) as [string, string];
		const date = new Date(Date.now() - 60_000);
		// Both files have the same length and the same date, so neither can tell them apart after
		// the renaming. The quotation marks also make the contents valid JSON.
		for (const [path, content] of [
			[old, '"old"'],
			[other, '"new"'], // as long
		] as const) {
			await writeFile(path, content);
			await utimes(path, date, date);
		}
		await run();
		// Renaming keeps the date of the content, so the path looks the same as at the last
		// export.
		await rename(other, old);
		await run();
		const copy = join(project(), `public/scene/assets/old.${kind}`);
		expect(await readFile(copy, "utf8")).toBe('"new"');
		const { mtimeMs } = statSync(copy);
		await run();
		// Once the right content is there, a further export must leave the copy alone. Copying
		// every time would pass the check above, but not this one.
		expect(statSync(copy).mtimeMs).toBe(mtimeMs);
	},
);

test("an asset for which the disk has no room left stays in the game as it was", async () => {
	const { lines, run } = await openEveryKind();
	const copy = join(project(), "public/scene/assets/music.ogg");
	const others = Array.from({ length: 20 }, (_, index) => join(project(), `assets/voice ${index}.ogg`));
	// A first export of the short file gives the game a copy that the failing one could damage.
	await writeFile(join(project(), "assets/music.ogg"), "short");
	await run();
	await Promise.all(others.map((path) => writeFile(path, "long".repeat(100_000))));
	await writeFile(join(project(), "assets/music.ogg"), "long".repeat(100_000));
	// Limits the size of files that this process can write, as a full disk would. The colon at the
	// end changes only the soft limit, so it can be raised again afterwards.
	const limit = (size: string) => execFileSync("prlimit", [`--fsize=${size}:`, "--pid", String(process.pid)]);
	// The new assets have 400,000 bytes each, twice the limit. They are written before, since the
	// limit holds for the test itself, too.
	limit("200000");
	try {
		await run();
	} finally {
		// Also done when the export throws, or every later test in this process would run under
		// the limit.
		limit("unlimited");
	}
	// A full disk stops thousands: they must not push everything else off the console.
	const told = lines.filter((line) => line.includes("not exported"));
	// The changed music and the 20 voices make 21 failures. One line names 10 of them and counts
	// the other 11.
	expect(told).toEqual([expect.stringMatching(/"assets\/.* and 11 more were not exported: the file is too large/)]);
	expect(await readFile(copy, "utf8")).toBe("short");
	// Copies are put together under hidden names first. None of these may be left behind when
	// writing fails.
	expect((await readdir(join(copy, ".."))).filter((name) => name.startsWith("."))).toEqual([]);
});

test("pictures that git has not fetched are told", async () => {
	const { lines, run } = await openEveryKind();
	// This is the short text that Git LFS keeps in the place of a file until its content is
	// fetched. It has the name of a picture but can't be shown.
	await writeFile(join(project(), "assets/far.png"), "version https://git-lfs.github.com/spec/v1\noid sha256:4d7a\nsize 12345\n");
	await run();
	expect(lines.filter((line) => line.includes("git lfs pull"))).toEqual([expect.stringContaining('"assets/far.png"')]);
});

test("a game knows its assets by their present capitals alone", async () => {
	const { run } = await openEveryKind();
	const folder = join(project(), "assets");
	await mkdir(join(folder, "Textures/Old"), { recursive: true });
	await writeFile(join(folder, "Textures/Old/a.json"), "{}");
	await writeFile(join(folder, "B.json"), "{}");
	expect(await run()).toBe(true);
	// Only the capitals change. Where the file system tells them apart, the former copies would
	// stay beside the new ones unless the export removes them.
	await rename(join(folder, "Textures"), join(folder, "textures"));
	await rename(join(folder, "B.json"), join(folder, "b.json"));
	expect(await run()).toBe(true);
	const names = await readdir(join(project(), "public/scene/assets"), { recursive: true });
	// The search ignores capitals, so that a copy left under its former name would appear in the
	// list and fail the test.
	expect(names.filter((name) => /^(textures|b\.json)/i.test(name)).sort()).toEqual([
		"b.json",
		"textures",
		"textures/Old",
		"textures/Old/a.json",
	]);
});

test("an optimized export adds smaller and compressed pictures, and takes pictures out of records", async () => {
	const { editor, scene, lines, run } = await openEveryKind();
	// Only the path of the compressing tool is set. It never runs, since executeAsync is replaced
	// above.
	vi.stubGlobal("localStorage", { getItem: (key: string) => (key === "editor-compressed-textures-cli-path" ? "/tools/pvr" : null) });
	Object.assign(editor.state, { compressedTexturesEnabled: true });
	const image = (width: number, height: number) =>
		sharp({ create: { width, height, channels: 3, background: "red" } })
			.png()
			.toBuffer();
	await writeFile(join(project(), "assets/Wood.PNG"), await image(64, 40));
	// Models come with such textures, too. Nobody here can scale them.
	await writeFile(join(project(), "assets/bark.tga"), "");
	await writeFile(join(project(), "assets/old.bmp"), "BM");
	const embedded = `data:image/png;base64,${(await image(4, 4)).toString("base64")}`;
	// Only the first block holds a picture that can be taken out. The other two must come through
	// unchanged, and the address that can't be fetched is told on the console.
	const blocks = [
		{ customType: "KORVALE.TextureBlock", texture: { name: embedded, url: embedded } },
		{ customType: "KORVALE.TextureBlock", texture: { name: "data:image/png;base64,AAAA" } },
		{ customType: "KORVALE.TextureBlock", texture: { name: "ftp://pictures/glass.png" } },
	];
	await writeFile(join(project(), "assets/glass.material"), JSON.stringify({ customType: "KORVALE.NodeMaterial", blocks }));
	const smoke = scene.particleSystems.find(({ name }) => name === "Smoke") as ParticleSystem;
	// The same picture as in the first block, so that the export has to notice equal content in a
	// scene and in an asset.
	smoke.particleTexture = new Texture(embedded, scene);
	// No asset has this name, only "old.bmp", so the export has to remove it as a leftover.
	const stale = join(project(), "public/scene/assets/old.png");
	await mkdir(join(stale, ".."), { recursive: true });
	await writeFile(stale, "");

	expect(await run({ optimize: true })).toBe(true);
	const folder = join(project(), "public/scene/assets");
	const names = Object.keys(await readFolder(folder));
	expect(names).toContain("old.bmp");
	// Each picture gets five compressed files. With the two smaller ones of 64 x 40, which are 32
	// x 16 and 16 x 8, "Wood" has 3 pictures and 15 compressed files.
	const variants = (name: string) => ["-astc", "-dxt", "-etc1", "-etc2", "-pvrtc"].map((variant) => `${name}${variant}.ktx`);
	expect(names.filter((name) => name.startsWith("Wood"))).toEqual(
		["Wood.PNG", "Wood_16_8.png", "Wood_32_16.png", ...["Wood", "Wood_16_8", "Wood_32_16"].flatMap(variants)].sort(),
	);
	expect(names.filter((name) => name.startsWith("bark"))).toEqual(["bark.tga"]);
	const material = JSON.parse(await readFile(join(folder, "glass.material"), "utf8"));
	const extracted: string = material.blocks[0].texture.name;
	expect(extracted).toMatch(/^assets\/editor-generated_extracted-textures\/[0-9a-f]{32}\.png$/);
	expect(material.blocks[0].texture.metadata).toEqual({ baseSize: { width: 4, height: 4 } });
	expect(material.blocks.slice(1)).toEqual(blocks.slice(1));
	expect(lines.join()).toContain('Failed to extract texture from url "ftp://pictures/glass.png"');
	const exported: PlainRecord[] = (await readExported()).particleSystems;
	// The particles and the material name one and the same file, since both held the same picture.
	expect(exported.find(({ name }) => name === "Smoke")!.texture.name).toBe(extracted);
	// Once for both of them; the other one is the dot of the scene's effect.
	expect(names.filter((name) => name.startsWith("editor-generated") && name.endsWith(".png"))).toHaveLength(2);
	expect(existsSync(stale)).toBe(false);

	// What an exported file still names stays, though nothing is copied or made again.
	runs.length = 0;
	await run({ optimize: true });
	expect(Object.keys(await readFolder(folder))).toEqual(names);
	// The second export must find the compressed files up to date. Starting the tool for each
	// picture again would make every export slow.
	expect(runs).toEqual([]);
});

test("of the pictures that came inside of models, an optimized game gets those that something names", async () => {
	const { scene, run } = await openEveryKind();
	// The four names differ in one letter, and each stands for one place where a game may name a
	// picture: the scene, an asset, the code, or none.
	const [inScene, inAsset, inCode, former] = ["a", "b", "c", "d"].map((letter) => `editor-generated_${letter.repeat(32)}.png`);
	const image = await sharp({ create: { width: 4, height: 4, channels: 3, background: "red" } })
		.png()
		.toBuffer();
	for (const name of [inScene, inAsset, inCode, former]) {
		await writeFile(join(project(), "assets", name!), image);
	}
	(scene.getMaterialById("wood") as PBRMaterial).albedoTexture = new Texture(`assets/${inScene}`, scene);
	await writeFile(join(project(), "assets/old.material"), JSON.stringify({ albedoTexture: { name: `assets/${inAsset}` } }));
	await mkdir(join(project(), "src"), { recursive: true });
	await writeFile(join(project(), "src/paint.ts"), `export const picture = "assets/${inCode}";`);
	const listCopies = async () =>
		(await readdir(join(project(), "public/scene/assets"))).filter((name) => /^editor-generated_\w{32}\.png$/.test(name)).sort();
	await run();
	// Without optimization, all are copied, also the one that nothing names.
	expect(await listCopies()).toEqual([inScene, inAsset, inCode, former]);
	await run({ optimize: true });
	// The unnamed picture was copied by the export before, so it must be removed and not merely
	// skipped.
	expect(await listCopies()).toEqual([inScene, inAsset, inCode]);
});

test("a game gets the pictures of a model in all formats that models have", async () => {
	const { editor, scene, run } = await openEveryKind();
	FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;
	// The textures of the model name their pictures only through these extensions, so a loader
	// that ignores them finds none.
	const pictures = { KHR_texture_basisu: "coat.ktx2", EXT_texture_avif: "hat.avif" };
	// Three corners with three floats of 4 bytes each make the 36 bytes that the model states for
	// its buffer.
	const corners = Buffer.from(new Float32Array([0, 0, 0, 1, 0, 0, 0, 1, 0]).buffer);
	const model = {
		asset: { version: "2.0" },
		buffers: [{ byteLength: 36, uri: `data:application/octet-stream;base64,${corners.toString("base64")}` }],
		bufferViews: [{ buffer: 0, byteLength: 36 }],
		accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: "VEC3", min: [0, 0, 0], max: [1, 1, 0] }],
		images: Object.values(pictures).map((uri) => ({ uri })),
		textures: Object.keys(pictures).map((name, source) => ({ extensions: { [name]: { source } } })),
		materials: [0, 1].map((index) => ({ pbrMetallicRoughness: { baseColorTexture: { index } } })),
		meshes: [{ primitives: [0, 1].map((material) => ({ attributes: { POSITION: 0 }, material })) }],
		nodes: [{ mesh: 0 }],
		scenes: [{ nodes: [0] }],
	};
	await writeFile(join(project(), "assets/man.gltf"), JSON.stringify(model));
	for (const name of Object.values(pictures)) {
		// The content is no real picture. The test only follows the names from the model to the
		// copies.
		await writeFile(join(project(), "assets", name), "picture");
	}
	expect(await loadImportedSceneFile(scene, join(project(), "assets/man.gltf"), editor)).not.toBeNull();
	await run();
	const named = JSON.stringify((await readExported()).materials).match(/(?<="name":")assets\/(coat|hat)[^"]*/g);
	expect([...new Set(named)]).toEqual(["assets/coat.ktx2", "assets/hat.avif"]);
	// Every picture that the exported materials name has to exist beside the scene, or the game
	// would ask for a file that isn't there.
	expect(named!.filter((name) => !existsSync(join(project(), "public/scene", name)))).toEqual([]);
});

test("a game does without a script that is missing, and the console names it", async () => {
	const { scene, run, lines } = await openEveryKind();
	scene.getNodeById("lamp")!.metadata = { scripts: [{ key: "gone.ts", enabled: true }] };
	const birds = scene.getNodeById("birds") as SpriteManagerNode;
	birds.spriteManager!.sprites[0]!.metadata = { scripts: [{ key: "fly.ts", enabled: true }] };
	// The sprite's script must be checked also while its manager is switched off, since a game may
	// switch it on.
	birds.setEnabled(false);
	scene.render();
	const tell = vi.spyOn(toast, "error");
	expect(await run()).toBe(true);
	// The export has succeeded, so a missing script is a matter for the console and not for a
	// message that interrupts the user.
	expect(tell).not.toHaveBeenCalled();
	for (const missing of [/"Lamp"\. Script 'gone.ts' doesn't exist/, /"Crow"\. Script 'fly.ts' doesn't exist/]) {
		expect(trouble(lines).join()).toMatch(missing);
	}
});

test("games find a renamed script, also by the name that scenes have for it until their next save", async () => {
	const { run } = await openEveryKind();
	await mkdir(join(project(), "assets/other.scene/meshes"), { recursive: true });
	// This scene still has the former name of the script, as if it had not been saved since the
	// renaming.
	const box = { name: "Box", metadata: { scripts: [{ key: "player.ts", enabled: true }] } };
	await writeFile(join(project(), "assets/other.scene/meshes/box.json"), JSON.stringify(box));
	await mkdir(join(project(), "src"), { recursive: true });
	await writeFile(join(project(), "src/hero.ts"), "");
	await recordMoves(project(), new Map([["src/player.ts", "src/hero.ts"]]), async () => []);
	await run();
	// Both keys lead to the same import. Without the second, the other scene would not find its
	// script, and a second import would ask for a file that is gone.
	expect(await readFile(join(project(), "src/scripts.ts"), "utf8")).toMatch(/"hero.ts": hero,\s+"player.ts": hero\b/);
});

test("a scene with a colon in its name can be played", async () => {
	const { editor, run } = await openEveryKind();
	// In a URL, what stands before a colon can be taken for a scheme, as in "http:", so such a
	// name is easily misread when the game loads its files.
	const path = join(project(), "assets/Level1: Forest.scene");
	await rename(scenePath(), path);
	editor.layout.preview.loadedScenePath = path;
	Object.assign(editor.state, { lastOpenedScenePath: path });
	expect(await run()).toBe(true);
	FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;
	const scene = new Scene(new NullEngine());
	await loadScene(`${project()}/public/scene/`, "Level1: Forest.korvale", scene);
	// A box has 4 corners on each of its 6 sides, which makes 24. They show that its geometry was
	// found, too, and not only the scene's file.
	expect(scene.getMeshByName("Box")!.getTotalVertices()).toBe(24);
});

test("a file of the user's own in the place of the list of all scripts goes to the trash, or stays", async () => {
	const { run, lines } = await openEveryKind();
	const path = join(project(), "src/scripts.ts");
	await mkdir(join(project(), "src"), { recursive: true });
	await writeFile(path, "export const mine = 1;");
	const { trash } = shell;
	// Without a trash, the file can't be put away. The export must then fail and not overwrite
	// what the user has written.
	shell.trash = null;
	expect(await run()).toBe(false);
	expect(await readFile(path, "utf8")).toBe("export const mine = 1;");
	shell.trash = trash;
	expect(await run()).toBe(true);
	// The user's text must be in the trash unchanged before the path is used for the list.
	expect(await readFile(join(trash!, "scripts.ts"), "utf8")).toBe("export const mine = 1;");
	expect(await readFile(path, "utf8")).toContain("scriptsMap");
	expect(lines.join()).toContain("is in the trash now");
});

test("a project that runs beside the editor gets the scripts that were attached since, with the next save", async () => {
	const { run, scene } = await openEveryKind();
	const path = join(project(), "src/scripts.ts");
	await run({ sceneOnly: true });
	// Exporting only the scene does not create the list of scripts in a project that has none yet.
	await expect(readFile(path)).rejects.toThrow();
	await run();
	await writeFile(join(project(), "src/door.ts"), "");
	scene.metadata = { ...scene.metadata, scripts: [{ key: "door.ts", enabled: true }] };
	await run({ sceneOnly: true });
	// Now that a full export has made the list, one of the scene alone has to keep it up to date,
	// or the running project would not know the new script.
	expect(await readFile(path, "utf8")).toContain("door");

	// What other scenes hold is only read when there is something new.
	await mkdir(join(project(), "assets/other.scene/meshes"), { recursive: true });
	await writeFile(join(project(), "assets/other.scene/meshes/box.json"), "{}");
	// The replaced page module and this import are the same object, so the spy sees what the
	// export reads.
	const readMany = vi.spyOn(files, "readMany");
	await run({ sceneOnly: true });
	// Flattening by two levels turns the calls, their arguments and the lists in these into one
	// list of paths.
	expect(readMany.mock.calls.flat(2).filter((path) => path.includes("other.scene"))).toEqual([]);
});

test("the first export of a window leaves the geometry files that hold the same already, and mends those that a power cut left empty", async () => {
	const { run } = await openEveryKind();
	expect(await run()).toBe(true);
	const folder = join(project(), "public/scene/main");
	const files = await readdir(folder);
	const [damaged] = files;
	// An empty file under the right name, as after a power cut. That it exists must not be enough
	// to leave it alone.
	await writeFile(join(folder, damaged!), "");
	const long = new Date(2020, 1);
	// All files get the same old date, the damaged one included. Whatever is written from now on
	// stands out by a newer one.
	await Promise.all(files.map((name) => utimes(join(folder, name), long, long)));

	// The scene is opened anew, so the export can't rely on what the former window knew and has to
	// compare with the files on disk.
	const window = await openScene();
	Object.assign(window.editor.state, { projectPath: join(project(), "project.kvleditor"), lastOpenedScenePath: scenePath() });
	expect(await exportProject(window.editor, { noDialog: true, noProgress: true })).toBe(true);
	const written = files.filter((name) => statSync(join(folder, name)).mtimeMs !== long.getTime());
	expect(written).toEqual([damaged]);
});
