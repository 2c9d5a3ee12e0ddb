/*
 * Runs moves of assets against real files and checks that everything which names them follows:
 * open windows, scene folders, materials and exported games. A test writes files, opens one or
 * more windows and moves something, either through the editor or behind its back with
 * `renameSync`. It then looks at the files or at a newly opened window. A move is first only
 * listed and files are rewritten later, so tests that read files wait for the rewriting or save
 * beforehand. Where timing matters, `shell.beforeChange`, a scene lock or a spy lets other work
 * begin at a chosen moment.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PBRMaterial, Texture } from "korvale";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { messages, shell } from "../../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { createScene, project, readFolder, scenePath, startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { setActivity } from "../../tools/activity.ts";
import type { MovedAssets } from "../../tools/asset-broadcasts.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { isBehindFolder } from "../external-changes.ts";
import { loadScene } from "../load/scene.ts";
import { toMaterialText } from "../material-files.ts";
import { findNotedScene, noteOpenScene } from "../open-scene.ts";
import { packOutdatedScenes } from "../pack/outdated-scenes.ts";
import { packProject } from "../pack/pack.ts";
import { saveScene } from "../save/scene.ts";
import { getSceneFiles } from "../scene-files.ts";
import { withSceneLock } from "../scene-lock.ts";
import { findMovedPaths, recordMoves } from "./asset-moves.ts";
import { followInWindow } from "./follow-in-window.ts";
import { moveAssets } from "./move-assets.ts";
import { PathReplacers } from "./rewrite/path-replacers.ts";
import { rewriteReferences, waitForRewriting } from "./rewrite-references.ts";

// The mocked modules are the same instances that are imported above as `shell` and `messages`.
// That is why a hook set on `shell` in a test also reaches the code under test.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

const inProject = (path: string) => join(project(), path);

startWithSceneFolder();
// Has to come after `startWithSceneFolder()`: `writeFileSync` creates no folders, so the project
// and its `assets` must exist by now.
beforeEach(() => {
	projectConfiguration.path = inProject("project.kvleditor");
	writeFileSync(projectConfiguration.path, "{}");
	writeFileSync(inProject("assets/wood.png"), "");
});
// The configuration and the spied objects belong to modules that all tests here share, so a path
// or spy left behind would act on the next test.
afterEach(() => {
	projectConfiguration.path = null;
	vi.restoreAllMocks();
});

/** A window of one application, in which all windows hear what one tells. */
async function open(path = scenePath()) {
	// All windows of a test run in one process and share module state, such as the planned run in
	// `rewrite-references.ts`. Tests that speak of another application leave out `connect`, so
	// those windows have to learn of moves from the project folder.
	const window = createSceneEditor({ projectPath: projectConfiguration.path, lastOpenedScenePath: path });
	await loadScene(window.editor, project(), path);
	return {
		...window,
		wood: window.scene.getMaterialById("wood") as PBRMaterial,
		save: () => saveScene(window.editor, project(), path),
		rename: (from: string, to: string) => moveAssets(window.editor, [{ from: inProject(from), to: inProject(to) }]),
	};
}

/**
 * Replaces sending by direct calls. The window that tells of a move is among the receivers, too.
 * Nobody waits for `followInWindow`, so a window may still be following when `send` returns.
 */
function connect(...windows: Awaited<ReturnType<typeof open>>[]) {
	vi.spyOn(messages, "send").mockImplementation((...message: unknown[]) => {
		const [name, kind, data] = message;
		for (const { editor } of name === "main:asset-updated" ? windows : []) {
			if (kind === "moved") {
				void followInWindow(editor, data as MovedAssets);
			}
		}
	});
}

// The numbers are indexes into `[first, second]`. With `[1, 0]`, `second`, which renames the
// picture, saves before `first`, which has the edits.
test.each([
	["renamed it", [1, 0]],
	["has the work", [0, 1]],
])(
	"a picture is renamed while another window has unsaved work on its scene: both save, first the one that %s, and nothing is contested",
	async (_, order) => {
		const { scene } = await createScene();
		// With a file of its own, the material is a second place that names the picture, and the
		// changed roughness is expected there instead of in the scene.
		writeFileSync(inProject("assets/wood.material"), toMaterialText(scene.getMaterialById("wood")!));
		const [first, second] = [await open(), await open()];
		connect(first, second);
		first.scene.getNodeById("group")!.name = "Unsaved";
		first.wood.roughness = 0.123;
		expect(await second.rename("assets/wood.png", "assets/oak.png")).toEqual([]);
		for (const index of order) {
			expect(await [first, second][index]!.save()).toBe(true);
		}

		expect(trouble(first.lines)).toEqual([]);
		// What the other window has saved meanwhile.
		expect(trouble(second.lines).filter((line) => !/by another program and not here, so that version stays/.test(line))).toEqual([]);
		// An empty folder shows that neither save had to put files aside. `readdirSync` throws if
		// the folder is missing, so it has to exist even when nothing was put there.
		expect(readdirSync(inProject("trash"))).toEqual([]);
		const saved = await readFolder(project());
		// Collects names of files instead of comparing texts, so a failure shows which files still
		// have the old path.
		expect(Object.entries(saved).flatMap(([name, text]) => (text.includes("assets/wood.png") ? [name] : []))).toEqual([]);
		expect(saved["assets/main.scene/nodes/group.json"]).toContain("Unsaved");
		expect(saved["assets/wood.material"]).toContain("0.123");
	},
);

test("a material's own file may still name a moved picture by its old path, in games and in the scene", async () => {
	const { scene } = await createScene();
	writeFileSync(inProject("assets/wood.material"), toMaterialText(scene.getMaterialById("wood")!));
	// Lists the move and renames the picture, but no window is there to plan a rewriting.
	// `wood.material` therefore still says `assets/wood.png`, and only the list can lead from
	// there to `assets/oak.png`.
	await recordMoves(project(), new Map([["assets/wood.png", "assets/oak.png"]]), async () => {
		renameSync(inProject("assets/wood.png"), inProject("assets/oak.png"));
		return [];
	});
	const window = await open();
	expect(window.wood.albedoTexture!.name).toBe("assets/oak.png");
	await packProject(window.editor, project());
	expect(readFileSync(inProject("public/scene/main.korvale"), "utf8")).not.toContain("assets/wood.png");
});

test("a new picture under the name of a renamed one is shown by those that chose it, also after saves", async () => {
	await createScene();
	const window = await open();
	expect(await window.rename("assets/wood.png", "assets/oak.png")).toEqual([]);
	await waitForRewriting(project());
	// The rewriting has just changed files of the open scene. The window must not take that for a
	// change by somebody else.
	expect(await isBehindFolder(scenePath(), getSceneFiles(window.scene))).toBe(false);
	// From here on the old path is a valid name again. If the move from `wood.png` to `oak.png`
	// were still applied to it, the new material would end up with the wrong picture.
	writeFileSync(inProject("assets/wood.png"), "painted anew");
	const paint = new PBRMaterial("New", window.scene);
	paint.albedoTexture = new Texture("assets/wood.png", window.scene);
	window.scene.meshes.find(({ id }) => id === "ground")!.material = paint;
	expect([await window.save(), await window.save()]).toEqual([true, true]);
	const { scene, wood } = await open();
	const ground = scene.meshes.find(({ id }) => id === "ground")!.material as PBRMaterial;
	expect([ground.albedoTexture!.name, wood.albedoTexture!.name]).toEqual(["assets/wood.png", "assets/oak.png"]);
});

test("two applications that rename assets keep what the other has moved", async () => {
	await createScene();
	writeFileSync(inProject("assets/sky.png"), "");
	const [one, other] = [await open(), await open()];
	// With every rewriting failing, the moves exist only in the list, which is what this test is
	// about.
	shell.beforeChange = (operation) => {
		if (operation === "worker.changeText") {
			throw new Error("EIO"); // neither comes to rewrite anything
		}
	};
	// Both renames run at once, so each has to add to the list without overwriting the entry of
	// the other. Which comes first is open, hence the `sort()` below.
	await Promise.all([one.rename("assets/wood.png", "assets/oak.png"), other.rename("assets/sky.png", "assets/night.png")]);
	expect((await findMovedPaths(project())).map(([oldPath]) => oldPath).sort()).toEqual(["assets/sky.png", "assets/wood.png"]);
	expect((await open()).wood.albedoTexture!.name).toBe("assets/oak.png");
});

test("the project opens with the scene that it names, also when that was renamed while another one was open", async () => {
	await createScene();
	const otherPath = inProject("assets/other.scene");
	cpSync(scenePath(), otherPath, { recursive: true });
	// The odd spacing, the leading slash and the additional key are there to be kept: the
	// comparison below is by exact text, in which only `main` may have become `first`.
	const text = '{\n  "lastOpenedScene": "/assets/main.scene", "mine": [1]\n}';
	writeFileSync(inProject("project.kvleditor"), text);
	const window = await open(otherPath);
	expect(await window.rename("assets/main.scene", "assets/first.scene")).toEqual([]);
	expect(readFileSync(inProject("project.kvleditor"), "utf8")).toBe(text.replace("main", "first"));
	// A run that is still planned would otherwise start in the middle of a later test.
	await waitForRewriting(project());
});

test("the start of a game stops what is rewritten in the background, until somebody waits for it", async () => {
	// The order matters: a run goes through the project's files first and through exported games
	// second, and it checks between the two whether a game is starting.
	const names = ["assets/table.material", "public/scene/other.korvale"].map(inProject);
	mkdirSync(inProject("public/scene"), { recursive: true });
	for (const name of names) {
		writeFileSync(name, '{ "name": "assets/wood.png" }');
	}
	await recordMoves(project(), new Map([["assets/wood.png", "assets/oak.png"]]), async () => {
		renameSync(inProject("assets/wood.png"), inProject("assets/oak.png"));
		return [];
	});
	// Resets the activity even if an expectation fails. Otherwise background runs of later tests
	// would be put off again and again.
	onTestFinished(() => setActivity("editing"));
	const events: string[] = [];
	let awaited = Promise.resolve();
	shell.beforeChange = (operation, path) => {
		// `push` returns the new length, so the condition holds for the first changed file only,
		// while later ones are still recorded.
		if (operation === "worker.changeText" && events.push(path) === 1) {
			setActivity("loading");
			// Must not be awaited here, because it needs the lock that the current run holds. Once
			// that run has put off its rest and ended, this call starts the rest at once, although
			// a game is still loading.
			awaited = waitForRewriting(project());
		}
	};
	// `false` makes it a background run. One that somebody waits for wouldn't stop for the game.
	await rewriteReferences(createSceneEditor().editor, project(), false);
	events.push("stopped");
	await awaited;
	expect(events).toEqual([names[0], "stopped", names[1]]);
});

test("what is saved while files are rewritten stays, and learns the new path, too", async () => {
	await createScene();
	const otherPath = inProject("assets/other.scene");
	cpSync(scenePath(), otherPath, { recursive: true });
	const table = inProject("assets/table.material");
	writeFileSync(table, '{"albedoTexture":{"name":"assets/wood.png"}}');
	const [first, other] = [await open(), await open(otherPath)];
	connect(first, other);
	other.scene.getNodeById("group")!.name = "Saved meanwhile";
	let save: Promise<boolean> | undefined;
	// Steps in once, after the search has read the old texts and before the first file changes.
	// The rewriting must therefore work on the text that is there now: the roughness of 0.5 has to
	// survive beside the new path.
	shell.beforeChange = (operation) => {
		if (operation === "worker.changeText" && !save) {
			save = other.save();
			writeFileSync(table, '{"albedoTexture":{"name":"assets/wood.png"},"roughness":0.5}');
		}
	};
	expect(await first.rename("assets/wood.png", "assets/oak.png")).toEqual([]);
	await waitForRewriting(project());
	expect(await save).toBe(true);
	expect(await first.save()).toBe(true);

	expect([first, other].flatMap(({ lines }) => trouble(lines))).toEqual([]);
	expect(readFileSync(table, "utf8")).toBe('{"albedoTexture":{"name":"assets/oak.png"},"roughness":0.5}');
	expect(readFileSync(join(otherPath, "nodes/group.json"), "utf8")).toContain("Saved meanwhile");
	expect(JSON.stringify(await readFolder(project()))).not.toContain("assets/wood.png");
	expect(existsSync(inProject("assets/.assets-cache.json"))).toBe(false);
});

test("a picture that another application has renamed stays on all that shows it, also on what was edited here", async () => {
	await createScene();
	const [one, other] = [await open(), await open()];
	expect(await one.rename("assets/wood.png", "assets/oak.png")).toEqual([]);
	// Once all files are rewritten, a save clears the list of moves. `other` still has the old
	// path in memory at this point, and its edit of the same material below must not bring it
	// back.
	expect(await one.save()).toBe(true);
	other.wood.roughness = 0.123;
	other.scene.getNodeById("group")!.name = "Edited";
	expect(await other.save()).toBe(true);
	expect(trouble(other.lines)).toEqual([]);
	expect(readdirSync(inProject("trash"))).toEqual([]);
	const { wood } = await open();
	expect([wood.albedoTexture!.name, wood.roughness]).toEqual(["assets/oak.png", 0.123]);
});

test("a save after a rename doesn't tell again of what others had changed before", async () => {
	await createScene();
	const [one, other] = [await open(), await open()];
	other.scene.getNodeById("box")!.name = "Edited";
	expect(await other.save()).toBe(true);
	one.scene.getMeshById("box")!.position.x = 5;
	expect(await one.save()).toBe(true);
	const told = trouble(one.lines);
	expect(told).toEqual([expect.stringContaining("Edited (meshes/box.json)")]);
	expect(await one.rename("assets/wood.png", "assets/oak.png")).toEqual([]);
	expect(await one.save()).toBe(true);
	// The lines of a window add up, so being equal to `told` means that nothing was added since.
	expect(trouble(one.lines)).toEqual(told);
});

test("a picture that another application renames during a save stays on all that shows it", async () => {
	await createScene();
	const [one, other] = [await open(), await open()];
	let renaming: ReturnType<typeof other.rename> | undefined;
	shell.beforeChange = (_, path) => {
		// The first change below `.save` shows that the save is under way. The hook runs for
		// further changes as well, so `??=` keeps it to one rename.
		if (path.startsWith(join(scenePath(), ".save"))) {
			renaming ??= other.rename("assets/wood.png", "assets/oak.png");
		}
	};
	one.scene.getNodeById("group")!.name = "Edited";
	// The elements are evaluated in order: `renaming` is read only after the save has ended, by
	// which time the hook has set it.
	expect([await one.save(), await renaming]).toEqual([true, []]);
	one.wood.roughness = 0.123;
	expect([await one.save(), await one.save()]).toEqual([true, true]);
	const { wood } = await open();
	expect([wood.albedoTexture!.name, wood.roughness]).toEqual(["assets/oak.png", 0.123]);
});

test("after a rename Play makes games anew whose scenes have changed, no others, and doesn't wait until all files know the new name", async () => {
	await createScene();
	for (const name of ["same", "changed"]) {
		cpSync(scenePath(), inProject(`assets/${name}.scene`), { recursive: true });
	}
	const { editor, rename } = await open();
	const prepareToPlay = () => packOutdatedScenes(editor, project(), scenePath());
	const replaceText = (path: string, from: string, to: string) =>
		writeFileSync(inProject(path), readFileSync(inProject(path), "utf8").replace(from, to));
	const lamp = inProject("assets/same.scene/lights/lamp.json");
	// `utimesSync` takes seconds. The same date is set again after the edit, and `"Anew"` is as
	// long as `"Lamp"`, so neither date nor size gives the edit away. `"By a colleague"` is longer
	// and does count as a change.
	utimesSync(lamp, 1000, 1000);
	await prepareToPlay();
	// With its size and date a file counts as unchanged: only a game that is made anew has the new name.
	replaceText("assets/same.scene/lights/lamp.json", '"Lamp"', '"Anew"');
	utimesSync(lamp, 1000, 1000);
	replaceText("assets/changed.scene/lights/lamp.json", '"Lamp"', '"By a colleague"');

	expect(await rename("assets/wood.png", "assets/oak.png")).toEqual([]);
	let rewriting: Promise<void> | undefined;
	// While this lock is held, the rewriting can't get past `same.scene`. If `prepareToPlay`
	// waited for it, neither would ever end. For the same reason `rewriting` is awaited only after
	// the lock is released.
	await withSceneLock(inProject("assets/same.scene"), async () => {
		rewriting = waitForRewriting(project());
		await prepareToPlay();
	});
	await rewriting;
	await prepareToPlay();
	const readGame = (name: string) => readFileSync(inProject(`public/scene/${name}.korvale`), "utf8");
	// The game has the new path but not the new lamp, so it was corrected in place and not made
	// anew.
	expect(readGame("same")).not.toContain("Anew");
	expect(readGame("changed")).toContain("By a colleague");
	expect(readGame("same") + readGame("changed")).not.toContain("assets/wood.png");
});

test("a scene that is moved while references are updated gets the new paths later, without an error", async () => {
	const { scene } = await createScene();
	writeFileSync(inProject("assets/wood.material"), toMaterialText(scene.getMaterialById("wood")!));
	cpSync(scenePath(), inProject("assets/second.scene"), { recursive: true });
	const { rename, lines, save } = await open();
	await rename("assets/wood.png", "assets/oak.png");
	let rewriting: Promise<void> | undefined;
	// The lock keeps the rewriting away from the scene until it has moved. The run then can't
	// update the files at their old place, reports nothing since they no longer exist, and counts
	// as incomplete. So the list is kept, and the save below updates `third.scene`.
	await withSceneLock(inProject("assets/second.scene"), async () => {
		rewriting = waitForRewriting(project());
		// Scenes come after all other files.
		await vi.waitFor(() => expect(readFileSync(inProject("assets/wood.material"), "utf8")).toContain("oak.png"), 10_000);
		renameSync(inProject("assets/second.scene"), inProject("assets/third.scene"));
	});
	await rewriting;
	await save();
	expect(trouble(lines)).toEqual([]);
	const moved = await readFolder(inProject("assets/third.scene"));
	expect(Object.values(moved).filter((text) => text.includes("assets/wood.png"))).toEqual([]);
});

test("a save also corrects games that were just searched for another picture when one of theirs was renamed", async () => {
	await createScene();
	writeFileSync(inProject("assets/sky.png"), "");
	const game = inProject("public/scene/other.korvale");
	mkdirSync(inProject("public/scene"), { recursive: true });
	writeFileSync(game, '{"materials":[{"albedoTexture":{"name":"assets/sky.png"}}]}');
	const window = await open();
	// Taken before the spy replaces it, so that the spy can still do the real search. It needs
	// `call` with the instance, hence `function` instead of an arrow function.
	const search = PathReplacers.prototype.run;
	let save: Promise<boolean> | undefined;
	vi.spyOn(PathReplacers.prototype, "run").mockImplementation(async function (this: PathReplacers, request) {
		const found = await search.call(this, request);
		// The game has been searched for `wood.png` only, and the result isn't noted yet when
		// `sky.png` is renamed. The save must search it again and not rely on that result. It
		// isn't awaited here, since it needs the lock that the searching run holds.
		if (request.paths.includes(game) && !save) {
			expect(await window.rename("assets/sky.png", "assets/night.png")).toEqual([]);
			save = window.save();
		}
		return found;
	});
	expect(await window.rename("assets/wood.png", "assets/oak.png")).toEqual([]);
	await waitForRewriting(project());
	expect(await save).toBe(true);
	expect(readFileSync(game, "utf8")).toContain("assets/night.png");
});

test("what a file manager has moved is found with the next save, and at the next opening", async () => {
	await createScene();
	// An empty file would be like any other empty one. The distinct size lets the picture be
	// recognized at its new place, as `renameSync` leaves no entry in the list of moves.
	writeFileSync(inProject("assets/wood.png"), "the only picture of this size");
	const { wood, save } = await open();
	mkdirSync(inProject("assets/pictures"));
	renameSync(inProject("assets/wood.png"), inProject("assets/pictures/oak.png"));
	expect(await save()).toBe(true);
	expect(wood.albedoTexture!.name).toBe("assets/pictures/oak.png");
	expect(JSON.stringify(await readFolder())).not.toContain("assets/wood.png");
	renameSync(inProject("assets/pictures"), inProject("assets/images"));
	expect((await open()).wood.albedoTexture!.name).toBe("assets/images/oak.png");
	// Two that are alike could be either.
	utimesSync(inProject("assets/images/oak.png"), 1000, 1000);
	// Opens once more so that the changed date is known. Otherwise neither file below would match,
	// and the test would pass without two candidates.
	await open();
	// With its timestamps kept, the copy has the same size and date as the renamed original.
	// Neither is chosen then: the material keeps its old path, even though no file is there any
	// more.
	cpSync(inProject("assets/images/oak.png"), inProject("assets/a.png"), { preserveTimestamps: true });
	renameSync(inProject("assets/images/oak.png"), inProject("assets/b.png"));
	expect((await open()).wood.albedoTexture!.name).toBe("assets/images/oak.png");
});

test("a scene that a file manager has renamed after a save opens again, though the save has written its settings", async () => {
	await createScene();
	const { editor, scene, save } = await open();
	// The scene is noted before the save changes its settings, so finding it under the new name
	// must not depend on those settings being as they were.
	await noteOpenScene(editor);
	scene.fogDensity = 0.75;
	expect(await save()).toBe(true);
	renameSync(scenePath(), inProject("assets/hall.scene"));
	expect(await findNotedScene(project())).toBe(inProject("assets/hall.scene"));
});
