/*
 * Packs projects that lie on disk and reads the games back, to check which scenes are made anew,
 * which are left alone, and whether the result equals what was saved. Most tests start with
 * `openProject`, change files or the open scene, pack again, and compare modification times,
 * records or the scene as a game loads it. Later tests take the way through `refreshGame`, as
 * builds do, or through the upload. The shell, the project's path, the reader of files, the undo
 * stack and the environment are shared by all tests, so whoever changes them has to put them back.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { cp, mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import {
	CreateBoxVertexData,
	FileReading,
	FreeCamera,
	type Mesh,
	MeshBuilder,
	NullEngine,
	PBRMaterial,
	type PlainRecord,
	Scene,
	Texture,
	TransformNode,
	Vector3,
} from "korvale";
import { CancellationToken, type PackOptions, type S3Options } from "korvale-editor-cli";
import { loadScene } from "korvale-editor-tools";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { application, shell } from "../../../tests/support/file-shell.ts";
import { gitIn } from "../../../tests/support/git.ts";
import { attachScript, openProject as openEmptyProject, playBoth } from "../../../tests/support/node-game.ts";
import { createScene, openScene, project, scenePath, startWithSceneFolder, untilNewerThan } from "../../../tests/support/scene-folder.ts";
import { account, startStorage } from "../../../tests/support/storage.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { addSoundNode } from "../../kinds/sound-node.ts";
import { isNodeParticleSystemSetMesh } from "../../tools/guards/particles.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { findOwnNode } from "../../tools/scene/contents.ts";
import { chooseGameCamera, isGameCameraOpen } from "../../tools/scene/game-camera.ts";
import { clearUndoRedo, redo, registerSimpleUndoRedo, registerUndoRedo, undo } from "../../tools/undoredo.ts";
import { exportProject } from "../export/export.ts";
import { keepGames } from "../export/outdated-games.ts";
import { saveScene } from "../save/scene.ts";
import { packOutdatedScenes } from "./outdated-scenes.ts";
import { packProject } from "./pack.ts";
import { overrideWorkerMethods, s3 } from "./package/index.ts";
import { workers } from "./package/page.ts";
import { refreshGame } from "./package/refresh.ts";

// Vitest moves these calls above the imports, so that all modules get the replacements. The tests
// import `shell` and `application` from the same module, and thereby reach into what the code
// under test uses.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));
// Node has no animation frames; code that waits for one goes on with the next timer instead.
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

startWithSceneFolder();
// `play` and `openProject` set these for the whole module, and the next test must not inherit
// them.
afterEach(() => {
	FileReading.read = null;
	projectConfiguration.path = null;
});

const exported = () => join(project(), "public/scene");
/**
 * Reads a game in a form in which two exports can be compared: references to materials that the
 * game itself doesn't contain are taken out, all others stay and must agree.
 */
async function readExported(name: string): Promise<PlainRecord> {
	const record = JSON.parse(await readFile(join(exported(), `${name}.korvale`), "utf8"));
	const known = new Set([...record.materials, ...record.multiMaterials].map(({ id }: PlainRecord) => id));
	for (const mesh of record.meshes.filter(({ materialId }: PlainRecord) => !known.has(materialId))) {
		// Colliders name the material of the editor that shows them, which games don't have.
		delete mesh.materialId;
		delete mesh.materialUniqueId;
	}
	return record;
}

/** Two scenes that are the same, one that stays out, and one that is damaged. */
async function openProject() {
	// The scene is written first and then copied as a whole, so "second" has the same ids, names
	// and files as "main". Only afterwards are two of the copies altered.
	await createScene();
	for (const name of ["second", "draft", "broken"]) {
		await cp(scenePath(), join(project(), `assets/${name}.scene`), { recursive: true });
	}
	await writeFile(join(project(), "assets/draft.scene/attributes.json"), JSON.stringify({ doNotExport: true }));
	// Cut off after the first brace, this one file can't be parsed, while the rest of the scene is
	// intact. Tests that expect no failures remove the folder first.
	await writeFile(join(project(), "assets/broken.scene/meshes/box.json"), "{");
	await writeFile(join(project(), "assets/notes.json"), "[]");
	// Only the path is set. Tests that call `refreshGame` write the project file themselves.
	projectConfiguration.path = join(project(), "project.kvleditor");
	const window = await openScene();
	Object.assign(window.editor.state, { projectPath: projectConfiguration.path, lastOpenedScenePath: scenePath() });
	// Called without options, it passes `undefined`, which isn't the same as options that are all
	// off: the last ones then count.
	const pack = (options?: PackOptions) => packProject(window.editor, project(), options);
	return { ...window, pack };
}

async function play(name: string): Promise<Scene> {
	// Loads from disk instead of over the network. Node may hand out a buffer that is a view into
	// a larger block of memory; copying it into a new array gives an `ArrayBuffer` with exactly
	// the bytes of the file.
	FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;
	const scene = new Scene(new NullEngine());
	await loadScene(`${exported()}/`, `${name}.korvale`, scene);
	return scene;
}

/**
 * Keyed by id, so that two games compare as equal even if their meshes come in another order.
 */
const countVertices = async (name: string) =>
	Object.fromEntries((await play(name)).meshes.map((mesh) => [mesh.id, mesh.getTotalVertices()]));

/** World positions of the vertices of all visible triangles, with their materials. */
function listVertices({ meshes }: Scene): string[] {
	const shown = meshes.filter((mesh) => mesh.isEnabled() && mesh.isVisible);
	return shown
		.flatMap((mesh) => {
			const positions = mesh.getVerticesData("position") ?? [];
			const world = mesh.computeWorldMatrix(true);
			// One entry for each index and not for each vertex: a plane with 4 vertices and 6
			// indices gives 6 entries. Merging may renumber the vertices and change the order of
			// meshes, but after sorting the same triangles give the same list.
			return [...(mesh.getIndices() ?? [])].map((index) => {
				const position = Vector3.TransformPoint(Vector3.FromArray(positions, index * 3), world);
				// Rounded to tenths, because transforming vertices in advance and transforming
				// them when drawn differ in the last digits: 12.3456 becomes 123 and then 12.3.
				return `${mesh.material?.id} ${position.asArray().map((value) => Math.round(value * 10) / 10 + 0)}`;
			});
		})
		.sort();
}

test("all scenes are packed from their folders as an export of the open scene would be, and a damaged file costs only itself", async () => {
	const { editor, pack } = await openProject();
	await mkdir(join(exported(), "draft"), { recursive: true });
	// A game from before the scene was excluded. Packing has to remove both the file and the
	// folder, or the scene would still be shipped.
	await writeFile(join(exported(), "draft.korvale"), "exported by the last save");
	const failures = await pack();
	// The message names the scene as well as the file. "broken" still gets a game below, made from
	// the files that can be read.
	expect(failures[0]).toMatch(/assets\/broken\.scene.*box\.json/);
	expect((await readdir(exported())).filter((name) => name.endsWith(".korvale")).sort()).toEqual([
		"broken.korvale",
		"main.korvale",
		"second.korvale",
	]);
	expect(await readdir(exported())).not.toContain("draft");
	expect(await readdir(join(exported(), "assets"))).toContain("notes.json");

	// Must be read before the export, which writes to the same path.
	const packed = await readExported("main");
	await exportProject(editor, { sceneOnly: true, noDialog: true, noProgress: true });
	expect(packed).toEqual(await readExported("main"));
});

test("only scenes that have changed since are packed again, with those that link to them", async () => {
	const { editor, pack } = await openProject();
	// Its damaged file would be reported in each run, but `packAgain` expects no failures.
	await rm(join(project(), "assets/broken.scene"), { recursive: true });
	await cp(scenePath(), join(project(), "assets/host.scene"), { recursive: true });
	await mkdir(join(project(), "assets/host.scene/sceneLinks"), { recursive: true });
	// The path starts at the project folder. Through this link "host" contains "second" and is
	// outdated whenever that one is.
	const link = { id: "link", uniqueId: 99999, name: "link", _relativePath: "assets/second.scene" };
	await writeFile(join(project(), "assets/host.scene/sceneLinks/link.json"), JSON.stringify(link));
	const readTimes = async () =>
		Object.fromEntries(
			await Promise.all(["main", "second", "host"].map(async (name) => [name, (await stat(join(exported(), `${name}.korvale`))).mtimeMs])),
		);
	const packAgain = async (options?: PackOptions) => {
		const before = await readTimes();
		expect(await pack(options)).toEqual([]);
		const after = await readTimes();
		// Lists the games that were written again, in the order of `readTimes`, whatever the order
		// in which they were packed.
		return Object.keys(after).filter((name) => before[name] !== after[name]);
	};
	expect(await pack()).toEqual([]);
	expect(await packAgain()).toEqual([]);
	const lamp = join(project(), "assets/second.scene/lights/lamp.json");
	// Only this file changes. "main" has a lamp of the same name and id, but in a folder of its
	// own, so it stays.
	await writeFile(lamp, (await readFile(lamp, "utf8")).replace('"Lamp"', '"Lantern"'));
	expect(await packAgain()).toEqual(["second", "host"]);
	// The `.korvale` file is still there and newer than the scene; only the folder beside it is
	// gone. That has to be enough to make the game again.
	await rm(join(exported(), "main"), { recursive: true });
	expect(await packAgain()).toEqual(["main"]);
	// No scene uses this material, so although it is newer than all games it makes none outdated.
	await writeFile(join(project(), "assets/unused.material"), "{}");
	expect(await packAgain()).toEqual([]);
	// Games know the sizes of their images.
	await writeFile(join(project(), "assets/new.png"), "");
	expect(await packAgain()).toEqual(["main", "second", "host"]);
	// Other options give other games from the same sources, so no scene may be skipped here.
	expect(await packAgain({ mergeGeometries: true })).toEqual(["main", "second", "host"]);
	// Without options, as for a build, the last ones count.
	expect(await packAgain()).toEqual([]);
	// Saying `false` differs from saying nothing: it replaces the remembered `true`, and all games
	// are made again.
	expect(await packAgain({ mergeGeometries: false })).toEqual(["main", "second", "host"]);
	// Synchronous, so that the file is already changed when the callback of the next run returns.
	const rename = (from: string, to: string) => writeFileSync(lamp, readFileSync(lamp, "utf8").replace(`"${from}"`, `"${to}"`));
	rename("Lantern", "Candle");
	// The lamp changes once more while the run is under way. Whichever name the run has read, its
	// games must not pass for up to date, so the next run has to make both again.
	await pack({ onStepChanged: (step) => step === "assets" && rename("Candle", "Torch") });
	expect(await packAgain()).toEqual(["second", "host"]);
	// Packing uses scenes of its own, and cleaning up after them must not touch the one in the
	// editor.
	expect(editor.layout.preview.scene?.isDisposed).toBe(false);
}, 60_000);

test("a scene that a pull has renamed leaves the game, and what the user has put there stays", async () => {
	const { pack } = await openProject();
	await rm(join(project(), "assets/broken.scene"), { recursive: true });
	expect(await pack()).toEqual([]);
	// Packing never made this one. That sets it apart from "second", whose game has lost its scene
	// and must go.
	await writeFile(join(exported(), "own.korvale"), "{}");
	await rename(join(project(), "assets/second.scene"), join(project(), "assets/third.scene"));
	expect(await pack()).toEqual([]);
	// Lists files and folders alike, so a leftover folder of "second" would show up too.
	expect((await readdir(exported())).filter((name) => /^(second|third|own)/.test(name)).sort()).toEqual([
		"own.korvale",
		"third",
		"third.korvale",
	]);
});

test.each([
	["before", "since"],
	["while", "since"],
	["before", "meanwhile"],
])("edits that were made %s the open scene was exported, and were undone %s, are in no game", async (moment, end) => {
	const { editor, scene, pack } = await openProject();
	await rm(join(project(), "assets/broken.scene"), { recursive: true });
	onTestFinished(clearUndoRedo);
	const box = scene.getNodeById("box") as Mesh;
	const [property, oldValue] = ["position.x", box.position.x];
	// `executeRedo` moves the box at once. The edit exists only in the open scene and on the undo
	// stack; the scene's folder keeps the old position.
	const move = () => registerSimpleUndoRedo({ object: box, property, oldValue, newValue: 77, executeRedo: true });
	const findBox = async () => (await readExported("main")).meshes.find(({ id }: PlainRecord) => id === "box").position[0];
	// Meanwhile the paths of moved assets are replaced in the project's files.
	expect(await pack()).toEqual([]);
	// Held open until after the export, so that the export falls into the time in which the answer
	// about outdated games is kept.
	const rewriting = await keepGames(project());
	if (moment === "before") {
		move();
	}
	// Runs before the shell changes a path. With "while", the box moves when the export touches
	// the folder of the game, and the comparison with `oldValue` lets this happen only once. With
	// "meanwhile", the move is undone just before the game's file is written.
	shell.beforeChange = (_, path) => {
		if (moment === "while" && path.endsWith("public/scene/main") && box.position.x === oldValue) {
			move();
		} else if (end === "meanwhile" && path.endsWith("main.korvale")) {
			undo();
		}
	};
	expect(await exportProject(editor, { noDialog: true, noProgress: true })).toBe(true);
	// In each of the cases the exported game has the edit, even where the scene has already lost
	// it again.
	expect(await findBox()).toBe(77);
	// Otherwise the hook would also move or undo during the runs of `pack` below.
	shell.beforeChange = () => {};
	await rewriting.end();
	if (end === "since") {
		undo();
	}
	// No file of the scene has changed since the first run, so times alone don't tell that the
	// game has to be replaced.
	expect(await pack()).toEqual([]);
	expect(await findBox()).toBe(oldValue);

	// A scene that is removed takes such a game with it.
	redo();
	// The game is again one that an export has written last, not a packing. It must go with its
	// scene all the same.
	expect(await exportProject(editor, { noDialog: true, noProgress: true })).toBe(true);
	await rm(scenePath(), { recursive: true });
	expect(await pack()).toEqual([]);
	expect(await readdir(exported())).not.toContain("main.korvale");
});

test("a shape that was changed, played, and saved only after a build, is in the next game as it was saved", async () => {
	const { editor, scene, save, pack } = await openProject();
	await rm(join(project(), "assets/broken.scene"), { recursive: true });
	const box = scene.getNodeById("box") as Mesh;
	onTestFinished(clearUndoRedo);
	const exportOpen = () => exportProject(editor, { noDialog: true, noProgress: true });
	// The largest coordinate is half the size of the box: 150 for one of size 300, and 50 for the
	// saved one of size 100.
	const measure = async () => Math.max(...(await play("main")).getMeshByName("Box")!.getVerticesData("position")!);
	const enlarge = () => CreateBoxVertexData({ size: 300 }).applyToGeometry(box.geometry!);
	// Changes the vertices in place, as an edit on the undo stack that isn't saved yet.
	registerUndoRedo({ executeRedo: true, undo() {}, redo: enlarge });
	expect(await exportOpen()).toBe(true);
	expect(await measure()).toBe(150);
	// Reads the folder, where the box is still small, and thus replaces the larger shape that the
	// export has just written.
	expect(await pack()).toEqual([]);
	expect(await measure()).toBe(50);
	expect(await save()).toBe(true);
	// An export that relied on having written this shape before would leave the small one in
	// place.
	expect(await exportOpen()).toBe(true);
	expect(await measure()).toBe(150);
});

/** As before each game. What is edited next is newer than all games. */
async function updateGames(editor: EditorWindow): Promise<void> {
	// Leaves out the open scene, whose game comes from an export of the window.
	await packOutdatedScenes(editor, project(), scenePath());
	for (const name of (await readdir(exported())).filter((name) => name.endsWith(".korvale"))) {
		// A source counts as newer only if its time is greater than the game's. An edit within the
		// same tick of the file system's clock would go unnoticed, so this waits until the clock
		// has moved on.
		await untilNewerThan(join(exported(), name));
	}
}

test("a played scene finds the others as they are saved", async () => {
	const { editor } = await openProject();
	await rm(join(project(), "assets/broken.scene"), { recursive: true });
	const update = () => updateGames(editor);
	const listLights = async () => (await readExported("second")).lights.map(({ name }: PlainRecord) => name);
	await update();
	// "main" is missing because it is the open scene, and "draft" because it isn't exported.
	expect((await readdir(exported())).filter((name) => name.endsWith(".korvale"))).toEqual(["second.korvale"]);
	const { mtimeMs } = await stat(join(exported(), "second.korvale"));
	await update();
	expect((await stat(join(exported(), "second.korvale"))).mtimeMs).toBe(mtimeMs);
	expect(await listLights()).toContain("Lamp");
	// A removed file leaves nothing with a newer time but the folder that it was in.
	await rm(join(project(), "assets/second.scene/lights/lamp.json"));
	await update();
	expect(await listLights()).not.toContain("Lamp");
});

test("a played scene finds the others with the effects, materials and menus that were edited since, and only these are packed", async () => {
	const { editor, scene } = await openProject();
	const assets = join(project(), "assets");
	const write = async (name: string, record: unknown) => {
		await mkdir(dirname(join(project(), name)), { recursive: true });
		await writeFile(join(project(), name), JSON.stringify(record));
	};
	await Promise.all(["second", "broken", "draft"].map((name) => rm(join(assets, `${name}.scene`), { recursive: true })));
	/** One with an effect, one with a material, and one that links to the first. */
	const others = { fire: ["nodeParticleSystemSets/campfire.json"], wood: ["meshes/box.json", "geometries"], host: [] };
	for (const [name, parts] of Object.entries(others)) {
		for (const part of ["config.json", ...parts]) {
			await cp(join(scenePath(), part), join(assets, `${name}.scene`, part), { recursive: true });
		}
	}
	await write("assets/host.scene/sceneLinks/link.json", { id: "link", uniqueId: 99_999, name: "link", _relativePath: "assets/fire.scene" });
	const update = () => updateGames(editor);
	const readTimes = () => Promise.all(Object.keys(others).map(async (name) => (await stat(join(exported(), `${name}.korvale`))).mtimeMs));
	const listUpdated = async () => {
		const before = await readTimes();
		await update();
		const after = await readTimes();
		// In the order of `others`, so "fire" comes before "host" in the expectations below.
		return Object.keys(others).filter((_, index) => before[index] !== after[index]);
	};
	await update();
	// Taken from the open scene, so that the asset written below has the same id as the effect in
	// "fire". Games are matched with assets by id, not by the name of the file.
	const effect: PlainRecord = scene.meshes.find(isNodeParticleSystemSetMesh)!.serialize()["nodeParticleSystemSet"];
	const findRate = ({ blocks }: PlainRecord) => blocks.find(({ name }: PlainRecord) => name === "Rate");
	findRate(effect).value = 40;

	await write("assets/fire.npss", effect);
	expect(await listUpdated()).toEqual(["fire", "host"]);
	for (const name of ["fire", "host"]) {
		const { nodeParticleSystemSet } = (await readExported(name)).meshes.find(({ name }: PlainRecord) => name === "Campfire");
		// The name is compared along with the rate, so that a failure shows which game is meant.
		expect([name, findRate(nodeParticleSystemSet).value]).toEqual([name, 40]);
	}
	expect(await listUpdated()).toEqual([]);
	// Lies in the project folder itself and not in `assets`: materials count there too.
	await write("wood.material", (scene.getNodeById("box") as Mesh).material!.serialize());
	expect(await listUpdated()).toEqual(["wood"]);
	// Newer than all games, but its id occurs in none of them.
	await write("assets/another.gui", { uniqueId: 123_456 });
	expect(await listUpdated()).toEqual([]);
	for (const [edited, outdated] of Object.entries({ wood: ["wood"], fire: ["fire", "host"] })) {
		// Now a part of the scene is added instead of an asset. It outdates the scene itself and,
		// for "fire", also the one that links to it.
		await cp(join(scenePath(), "lights"), join(assets, `${edited}.scene/lights`), { recursive: true });
		expect(await listUpdated()).toEqual(outdated);
	}
});

test("a game starts without what is missing in a scene, but not without a scene", async () => {
	await openProject();
	// No editor has set a path here, as when a game is started from the command line.
	projectConfiguration.path = null;
	await writeFile(join(project(), "project.kvleditor"), "{}");
	await refreshGame(project());
	// The damaged box is missing from this game, but that doesn't keep the others from starting.
	expect(await readdir(exported())).toContain("broken.korvale");

	// As if somebody else owned it: the game has the scene as it was before.
	await rm(join(exported(), "main.korvale"));
	// A folder of this name can't be overwritten by a file, so writing the game fails on each
	// system.
	await mkdir(join(exported(), "main.korvale"));
	// Must resolve: outside of a build, a game that couldn't be written is no reason not to start.
	await refreshGame(project());
	// npm sets this to the name of the script that it runs. In a build the same failure has to
	// reject.
	application.env["npm_lifecycle_event"] = "build";
	// Also cleans up if an expectation fails before the variable is deleted below.
	onTestFinished(() => void delete application.env["npm_lifecycle_event"]);
	await expect(refreshGame(project())).rejects.toThrow(`"assets/main.scene" was not generated`);
	delete application.env["npm_lifecycle_event"];
	// The folder of its game would be `public/scene/assets`, where the project's assets are
	// copied. This is refused even outside of a build.
	await cp(scenePath(), join(project(), "assets/assets.scene"), { recursive: true });
	await expect(refreshGame(project())).rejects.toThrow("assets.scene");
	// There is no project file in this folder.
	await expect(refreshGame(join(project(), "assets"))).rejects.toThrow("holds no project");
});

test("a build server hears what a clone lacks that was renamed by git alone, in each build, and makes a scene that was", {
	timeout: 240_000,
}, async () => {
	const { editor, scene } = openEmptyProject();
	await writeFile(join(project(), "project.kvleditor"), "{}");
	const hero = MeshBuilder.CreateBox("hero", {}, scene);
	await attachScript(hero, "player.ts", {});
	await writeFile(join(project(), "assets/wood.png"), "");
	const wood = new PBRMaterial("wood", scene);
	wood.albedoTexture = new Texture("assets/wood.png", scene);
	hero.material = wood;
	await writeFile(join(project(), "assets/wind.ogg"), "");
	addSoundNode(editor).soundRelativePath = "assets/wind.ogg";
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	gitIn(project(), "init", "-q");
	const commit = () => {
		// Only sources are committed, so the clone starts without any generated game.
		gitIn(project(), "add", "assets", "src", "project.kvleditor");
		gitIn(project(), "commit", "-qm", "Work");
	};
	commit();
	// Git moves the files without the editor, so the saved scene still names the script, the
	// picture and the sound by their old paths.
	gitIn(project(), "mv", "src/player.ts", "src/hero.ts");
	gitIn(project(), "mv", "assets/wood.png", "assets/oak.png");
	gitIn(project(), "mv", "assets/wind.ogg", "assets/storm.ogg");
	gitIn(project(), "mv", "assets/main.scene", "assets/arena.scene");
	commit();
	// Holds just what was committed, as on a build server.
	const clone = join(project(), "clone");
	gitIn(project(), "clone", "-q", project(), clone);

	projectConfiguration.path = null;
	application.env["CI"] = "true";
	onTestFinished(() => void delete application.env["CI"]);
	// The second build finds what the first has left behind and still has to report everything.
	for (const _ of ["first build", "second build"]) {
		// Spying again gives the same spy, so the calls from the first build are cleared and can't
		// satisfy the second.
		const warnings = vi
			.spyOn(console, "warn")
			.mockClear()
			.mockImplementation(() => {});
		// A missing script fails the build, whereas a missing picture or sound gives only the
		// warnings checked below.
		await expect(refreshGame(clone)).rejects.toThrow(`"hero". Script 'player.ts' doesn't exist or was moved`);
		const lacking = ["wood.png", "wind.ogg"].map(
			(name) => `"assets/arena.scene" lacks "assets/${name}", which doesn't exist or was moved.`,
		);
		expect(
			warnings.mock.calls
				.flat()
				.filter((line) => line.includes(" lacks "))
				.sort(),
		).toEqual(lacking.sort());
	}
	// The scene itself was renamed too, and its game is made under the new name although the build
	// failed.
	expect(await readdir(join(clone, "public/scene"))).toContain("arena.korvale");
});

test.each([
	["wood.png", true],
	["spare.png", false],
])("a build server fails without a picture in Git LFS if a scene needs it (%s)", async (name, isNeeded) => {
	await openProject();
	projectConfiguration.path = null;
	await writeFile(join(project(), "project.kvleditor"), "{}");
	// What a checkout contains when Git LFS hasn't fetched the file: a short text in place of the
	// picture.
	await writeFile(join(project(), "assets", name), "version https://git-lfs.github.com/spec/v1\noid sha256:4d7a\nsize 12345\n");
	application.env["CI"] = "true";
	onTestFinished(() => void delete application.env["CI"]);
	// If the build succeeds, the result is `undefined`, whose text doesn't contain the message.
	// Other errors don't matter here either.
	const error = await refreshGame(project()).catch(String);
	expect(String(error).includes(`"assets/${name}" is still in Git LFS`)).toBe(isNeeded);
});

test("merged geometries lie in one file and draw the same meshes", async () => {
	const { pack } = await openProject();
	await pack();
	// Counted before the next run replaces the files of this game.
	const single = await countVertices("main");
	await pack({ mergeGeometries: true });
	// The separate files of the first run have to be gone as well.
	expect(await readdir(join(exported(), "main"))).toEqual(["geometries.korvalebinarymeshdata"]);
	expect(await countVertices("main")).toEqual(single);
});

test("who makes a game with hundreds of vertex files hears how they become one", async () => {
	const { editor, scene, lines } = openEmptyProject();
	// Each box has another size, so no two can share their vertices and 501 files are needed.
	for (let size = 1; size <= 501; size++) {
		MeshBuilder.CreateBox(`part ${size}`, { size }, scene);
	}
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	await packProject(editor, project());
	// The whole run may write just this one line, not one for each mesh.
	expect(lines).toEqual([expect.stringMatching(/^warn: "assets\/main\.scene" .* 501 files, .*"Merge geometries"/)]);
});

test("a canceled run ends before the next scene", async () => {
	const { pack } = await openProject();
	const cancellationToken = new CancellationToken();
	// Cancels at the first report of progress. The scene in work is still finished, hence the
	// single game below.
	await expect(pack({ cancellationToken, onProgress: () => cancellationToken.cancel() })).rejects.toThrow("canceled");
	expect((await readdir(exported())).filter((name) => name.endsWith(".korvale"))).toHaveLength(1);
});

test("merged decals lie where the single ones did, and none that was hidden or left out shows", async () => {
	const { scene, save, pack } = await openProject();
	const paint = scene.getMaterialById("paint")!;
	const wall = giveNewIds(new TransformNode("Wall", scene));
	wall.metadata = { isStaticGroup: true };
	// Moved and turned, so that merged decals land in the right place only if the transforms of
	// their parent are applied.
	wall.position.set(100, 20, 0);
	wall.rotation.y = 0.7;
	const addDecal = (name: string, offset: number) => {
		const decal = giveNewIds(MeshBuilder.CreatePlane(name, { size: 10 }, scene));
		Object.assign(decal, { parent: wall, material: paint, metadata: { decal: {} } });
		// Relative to the wall. At 50 units apart, planes of size 10 don't overlap, so each
		// mistake shows in the list of vertices.
		decal.position.x = offset * 50;
		return decal;
	};
	addDecal("first", 1);
	addDecal("second", 2).scaling.y = 3;
	// Merging must not bring it back by giving its vertices to a visible mesh.
	addDecal("hidden", 3).setEnabled(false);
	// Isn't saved, and so may be in neither of the two games.
	addDecal("left out", 4).metadata!.doNotSerialize = true;
	// An instance shares the vertices of its source but has a position of its own, which a merge
	// must not lose.
	giveNewIds(addDecal("copied", 5).createInstance("copy")).position.y = 70;
	// Packing reads the folder and not the open scene, so the decals have to be saved first.
	expect(await save()).toBe(true);

	await pack();
	const before = await play("main");
	await pack({ mergeDecals: true });
	const after = await play("main");
	expect(listVertices(after)).toEqual(listVertices(before));
	// Exactly one mesh fewer, as when two become one. Without this check, a run that merges
	// nothing would pass too.
	expect(before.meshes.length - after.meshes.length).toBe(1);
	const packed = await readExported("main");
	// Repeating the run with the same option must not change the game.
	await pack({ mergeDecals: true });
	expect(await readExported("main")).toEqual(packed);
});

test("the game is uploaded with the credentials of the project, and a refusal says why", async () => {
	const url = await startStorage(join(project(), "storage"));
	// Holds characters that are easily encoded in different ways for the address and for the
	// signature of a request. If the two disagree, the storage refuses the file.
	const image = "main/a (1)+é's!.png";
	await mkdir(join(exported(), "main"), { recursive: true });
	await writeFile(join(exported(), "main.korvale"), "{}");
	await writeFile(join(exported(), image), "picture");
	overrideWorkerMethods({ loadWorker: workers.start });
	// `noPack` uploads the files written above as they are, without generating games.
	const upload = (storage?: S3Options) => s3(`${project()}/`, { noPack: true, ...storage });
	await expect(upload()).rejects.toThrow("no .env file");

	// The key is in quotation marks, which have to be removed on reading; the other values have
	// none.
	const write = ({ region, key, secret }: typeof account, endpoint = url) =>
		writeFile(
			join(project(), ".env"),
			`SPACE_REGION=${region}\nSPACE_KEY="${key}"\nSPACE_SECRET=${secret}\nSPACE_END_POINT=${endpoint}\nSPACE_ROOT_KEY=games/first\n`,
		);
	await write({ ...account, key: "nobody" });
	await expect(upload()).rejects.toThrow(/main.*403 \(InvalidAccessKeyId\)/);
	// The key is known this time, so the storage gets as far as comparing signatures and gives
	// another reason.
	await write({ ...account, secret: "guessed" });
	await expect(upload()).rejects.toThrow(/main.*403 \(SignatureDoesNotMatch\)/);
	// Can't be read as an address, so the message names the variable to correct.
	await write(account, "no address");
	await expect(upload()).rejects.toThrow("SPACE_END_POINT");
	// The storage here speaks no HTTPS, which is meant without a word.
	const host = new URL(url).host;
	await write(account, host);
	await expect(upload()).rejects.toThrow(`${host} can't be reached`);
	await write({ ...account, key: "nobody" });
	// A given option beats the `.env` file, whose key the storage would refuse. The secret still
	// comes from the file.
	await upload({ accessKeyId: account.key });
	// Each part is encoded by itself, so that the slash stays a separator.
	const response = await fetch(`${url}/games/first/${image.split("/").map(encodeURIComponent).join("/")}`);
	expect([await response.text(), response.headers.get("content-type")]).toEqual(["picture", "image/png"]);
	// Browsers would otherwise show players the former picture for weeks.
	expect(response.headers.get("cache-control")).toBe("no-cache");
});

test("games begin with the chosen camera, however they are exported", async () => {
	const window = openEmptyProject();
	// Cameras are chosen by id, so each gets its name as one.
	const [, second] = ["first", "second"].map((name) => Object.assign(new FreeCamera(name, Vector3.Zero(), window.scene), { id: name }));
	// Without a choice, the camera that is open counts as the game's.
	expect(isGameCameraOpen(window.scene)).toBe(true);
	chooseGameCamera(window.scene, second!.id);
	expect(isGameCameraOpen(window.scene)).toBe(false);
	// The way of exporting is compared along with the camera, so that a failure tells which way is
	// wrong.
	await playBoth(window, {}, (game, way) => expect([way, game.activeCamera?.name]).toEqual([way, "second"]));
});

test("of several objects with one name the oldest counts, in the editor and in games, whatever their files are called", async () => {
	const window = openEmptyProject();
	const { scene } = window;
	// Made in an order that differs from the alphabet, so taking the first by id or file name
	// would give "a" instead of "c".
	for (const id of ["c", "a", "b"]) {
		Object.assign(MeshBuilder.CreateBox("wall", {}, scene), { id });
	}
	await playBoth(window, {}, (game, way) => expect([way, game.getMeshByName("wall")?.id]).toEqual([way, "c"]));
	// Read from the folder again, where the order of creation has to be known from what was saved.
	const reopened = await openScene();
	expect(findOwnNode(reopened.scene, "name", "wall")?.id).toBe("c");
});
