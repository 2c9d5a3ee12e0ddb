/*
 * Moves assets in real project folders and compares what open windows, reopened scenes and the
 * files on disk say afterwards. `createProject` saves a scene that refers to the same files in
 * several ways, `open` shows it in a window, and `describeUses` reads the paths back from the live
 * objects. Some tests let saves, other windows or a sudden end of the application come between the
 * steps of a move, for which they hook into the file shell. The undo list and the project's path
 * are shared by the whole module, so they are reset after each test.
 */
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { CubeTexture, type PBRMaterial, Texture, type TransformNode } from "korvale";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { files, messages, shell } from "../../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import {
	createScene,
	openScene,
	project,
	readFolder,
	scenePath,
	startWithSceneFolder,
	trouble,
} from "../../../tests/support/scene-folder.ts";
import { attachScripts } from "../../editor/layout/inspector/script/attach.ts";
import type { MovedAssets } from "../../tools/asset-broadcasts.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { clearUndoRedo, redo, registerSimpleUndoRedo, registerUndoRedo, undo } from "../../tools/undoredo.ts";
import { loadScene } from "../load/scene.ts";
import { saveProject } from "../save/save.ts";
import { saveScene } from "../save/scene.ts";
import { lockFileName } from "../scene-lock.ts";
import { findMovedPaths, listRecordedMoves } from "./asset-moves.ts";
import { followInWindow } from "./follow-in-window.ts";
import { moveAssets, moveAssetsNow } from "./move-assets.ts";
import { waitForRewriting } from "./rewrite-references.ts";
import { copyScene } from "./scene-paths.ts";

// Vitest runs these calls before the imports above, so the modules under test already receive the
// replacements.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));
vi.mock("../../tools/dom.ts", () => ({ commitTypedText() {} }));

// Notices ask for it.
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

const inProject = (path: string) => join(project(), path);

startWithSceneFolder();
beforeEach(() => {
	projectConfiguration.path = inProject("project.kvleditor");
});
afterEach(() => {
	projectConfiguration.path = null;
	clearUndoRedo();
});

type Opened = Awaited<ReturnType<typeof openScene>>;

/** A scene that uses files in several ways, as a window shows it that has opened it. */
async function open() {
	const window = await openScene();
	// `followInWindow` compares this path with the moved one and stores the new one through
	// `setState`, so the window must know its scene before a move.
	Object.assign(window.editor.state, {
		projectPath: projectConfiguration.path,
		lastOpenedScenePath: window.editor.layout.preview.loadedScenePath,
	});
	// `followInWindow` looks at the inspector's edited object and refreshes the inspector at the
	// end. With an empty state there is no edited file to follow.
	Object.assign(window.editor.layout.inspector, { refresh() {}, state: {} });
	// All pairs go into one call of `moveAssets`. It reports refused moves in its result, so an
	// empty list means that every pair was moved.
	const moveTogether = async (...pairs: [from: string, to: string][]) => {
		const moves = pairs.map(([from, to]) => ({ from: inProject(from), to: inProject(to) }));
		return (await moveAssets(window.editor, moves)).map(({ error }) => error.message);
	};
	return {
		...window,
		moveTogether,
		/** One after the other. */
		async move(...pairs: [from: string, to: string][]) {
			// Each pair waits for the one before it, so a later pair can start from a path that an
			// earlier one has created, or move the folder around it.
			const failures: string[] = [];
			for (const pair of pairs) {
				failures.push(...(await moveTogether(pair)));
			}
			return failures;
		},
	};
}

/**
 * Every asset written in the loop has its own first path as its content. A moved file therefore
 * still contains its old path, which matters to tests that search the whole project for old names.
 */
async function createProject() {
	const { editor, scene } = await createScene();
	for (const path of ["assets/textures/wood.png", "assets/sky.hdr", "assets/sky.hdr.env", "src/crane.ts"]) {
		await mkdir(join(inProject(path), ".."), { recursive: true });
		await writeFile(inProject(path), path);
	}
	await writeFile(inProject("project.kvleditor"), "{}");
	await writeFile(inProject("assets/table.material"), '{"albedoTexture":{"name":"assets/textures/wood.png"}}');
	const wood = scene.getMaterialById("wood") as PBRMaterial;
	Object.assign(wood.albedoTexture!, { name: "assets/textures/wood.png", url: "assets/textures/wood.png" });
	// The script's values hold a path in both forms that must be followed: as the name in a
	// texture's record, and as a plain text.
	scene.getNodeById("group")!.metadata = {
		scripts: [
			{
				key: "crane.ts",
				enabled: true,
				values: {
					picture: { type: "texture", value: { name: "assets/textures/wood.png" } },
					sky: { type: "asset", value: "assets/sky.hdr.env" },
				},
			},
		],
	};
	scene.environmentTexture = new CubeTexture("assets/sky.hdr.env", scene);
	scene.metadata = { scripts: [{ key: "crane.ts", enabled: true, values: {} }] };
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	// A later version of the editor has written more than this one reads.
	const group = join(scenePath(), "nodes/group.json");
	// The added record exists only in the file. It is written after the save, so a correct path in
	// it later can't come from what this scene held in memory at that time.
	const record = JSON.parse(await readFile(group, "utf8"));
	await writeFile(group, JSON.stringify({ ...record, sticker: { picture: "assets/textures/wood.png" } }, null, "\t"));
}

const describeUses = ({ scene }: Opened) => {
	const [script] = (scene.getNodeById("group") as TransformNode).metadata!["scripts"];
	return {
		texture: (scene.getMaterialById("wood") as PBRMaterial).albedoTexture!.name,
		scripts: [script.key, scene.metadata!["scripts"][0].key],
		picture: script.values.picture.value.name,
		sky: [script.values.sky.value, scene.environmentTexture!.name],
	};
};

/**
 * The image is renamed first and its folder second, so `assets/textures/wood.png` becomes
 * `assets/textures/oak.png` and then `assets/pictures/oak.png`. The sky's path begins with
 * `assets/sky.hdr`, which moves as well, but it must follow its own move to `assets/day.env` and
 * not turn into `assets/night.hdr.env`.
 */
const moved = {
	texture: "assets/pictures/oak.png",
	scripts: ["machines/lift.ts", "machines/lift.ts"],
	picture: "assets/pictures/oak.png",
	sky: ["assets/day.env", "assets/day.env"],
};

test("all that a scene uses is found where it was moved: at once, after reopening, after saves", async () => {
	await createProject();
	const first = await open();
	await mkdir(inProject("src/machines"));
	// Each file, then its folder.
	const failures = await first.move(
		["assets/textures/wood.png", "assets/textures/oak.png"],
		["assets/textures", "assets/pictures"],
		["src/crane.ts", "src/machines/lift.ts"],
		["assets/sky.hdr", "assets/night.hdr"],
		["assets/sky.hdr.env", "assets/day.env"],
	);
	expect(failures).toEqual([]);
	expect(describeUses(first)).toEqual(moved);

	// The window ends without a save.
	await waitForRewriting(project());
	// The first window is still in memory but was not saved, so the second one can learn the new
	// paths only from the disk.
	const second = await open();
	expect(describeUses(second)).toEqual(moved);

	// Changed positions give the save something to write in the files of these nodes.
	for (const node of second.scene.transformNodes) {
		node.position.y++;
	}
	expect(await second.save()).toBe(true);
	// The list of moves lasts until a save. The next save has to succeed without it.
	expect(await listRecordedMoves(project())).toEqual(new Map());
	expect(await second.save()).toBe(true);
	expect(trouble([...first.lines, ...second.lines])).toEqual([]);
	// The two files that remain are the moved image and script themselves, whose contents are
	// their first paths. Any other match would be a reference that was left behind, such as the
	// added record in the group's file.
	const texts = Object.entries(await readFolder(project())).filter(([, text]) => /textures\/wood|crane\.ts/.test(text));
	expect(texts.map(([path]) => path)).toEqual(["assets/pictures/oak.png", "src/machines/lift.ts"]);
	expect(describeUses(await open())).toEqual(moved);
});

test("another window on the same project follows", async () => {
	await createProject();
	const [window, other] = [await open(), await open()];
	const heard = vi.spyOn(messages, "send");
	await window.move(["assets/textures", "assets/pictures"]);
	// The third argument of the call is the news about the move. The test hands it to the second
	// window itself.
	const [, , message] = heard.mock.calls.find(([name]) => name === "main:asset-updated")! as unknown[];
	await followInWindow(other.editor, message as MovedAssets);
	expect(describeUses(other).texture).toBe("assets/pictures/wood.png");
});

test("what an undo brings back names the new path, too", async () => {
	await createProject();
	const window = await open();
	// This object is in none of the scene's lists. Only the undo entry that names it leads to it.
	const lost = { texture: new Texture(null, window.scene), place: "assets/sky.hdr" };
	registerUndoRedo({ objects: [lost], undo() {}, redo() {} });
	const owner: { picture: string; metadata?: { scripts: { key: string }[] } } = { picture: "assets/sky.hdr" };
	attachScripts(owner, [inProject("src/crane.ts")]);
	registerSimpleUndoRedo({ object: owner, property: "picture", oldValue: "assets/sky.hdr", newValue: "", executeRedo: true });
	// The first undo restores the picture and the second takes the script away again. Both entries
	// now wait for a redo, and the move has to correct what they hold.
	undo();
	undo();
	await window.move(["assets/sky.hdr", "assets/night.hdr"], ["src/crane.ts", "src/lift.ts"]);
	expect(lost.place).toBe("assets/night.hdr");
	redo();
	expect(owner.metadata!.scripts.map(({ key }) => key)).toEqual(["lift.ts"]);
	// The redo empties the picture, so the path that the following undo restores comes from the
	// entry and not from the owner. It shows that the entry's old value was corrected as well.
	redo();
	undo();
	expect(owner.picture).toBe("assets/night.hdr");
});

test("a scene opens with the view that its user had of it, also under another name", async () => {
	await createProject();
	const { editor, save, move } = await open();
	editor.layout.preview.camera!.position.set(7, 8, 9);
	expect(await save()).toBe(true);
	expect(await move(["assets/main.scene", "assets/other.scene"])).toEqual([]);
	// A new editor has none of the first one's state, so the camera's position must come from what
	// was saved before the move.
	const { editor: later } = createSceneEditor();
	await loadScene(later, project(), inProject("assets/other.scene"));
	expect(later.layout.preview.camera!.position.asArray()).toEqual([7, 8, 9]);
});

test("the open scene goes on in its new place, also when the folder above it moves", async () => {
	await createProject();
	await mkdir(inProject("assets/levels"));
	// The exported scene has a file and a folder under the scene's name. Both must disappear with
	// the old name.
	await mkdir(inProject("public/scene/main"), { recursive: true });
	await writeFile(inProject("public/scene/main.korvale"), "{}");
	const window = await open();
	// The second move doesn't name the scene, only the folder that it is in by then. `followPath`
	// replaces the beginning of the path: `assets/levels/one.scene` becomes
	// `assets/worlds/one.scene`.
	expect(await window.move(["assets/main.scene", "assets/levels/one.scene"], ["assets/levels", "assets/worlds"])).toEqual([]);
	const scene = inProject("assets/worlds/one.scene");
	expect(window.editor.state.lastOpenedScenePath).toBe(scene);
	expect(window.editor.layout.preview.loadedScenePath).toBe(scene);
	// The project file holds the path from the project's folder on, with a slash in front, unlike
	// the absolute paths in the window.
	expect(JSON.parse(await readFile(inProject("project.kvleditor"), "utf8")).lastOpenedScene).toBe("/assets/worlds/one.scene");
	expect(existsSync(inProject("public/scene/main.korvale"))).toBe(false);
	expect(existsSync(inProject("public/scene/main"))).toBe(false);
	window.scene.getNodeById("group")!.name = "After the move";
	expect(await saveScene(window.editor, project(), scene)).toBe(true);
	expect(trouble(window.lines)).toEqual([]);
	const saved = await readFolder(scene);
	expect(saved["nodes/group.json"]).toContain("After the move");
	// The whole record is searched, so neither a file's name nor its text may contain the old
	// path.
	expect(JSON.stringify(saved)).not.toContain("assets/main.scene");
});

test("saves and moves of the open scene wait for each other", async () => {
	await createProject();
	const window = await open();
	const group = window.scene.getNodeById("group")!;
	group.name = "First";
	const first = saveProject(window.editor);
	// The move is started while the save is still running, and neither is awaited before both are
	// under way. Below, the order is reversed.
	const move = window.move(["assets/main.scene", "assets/one.scene"]);
	expect([await first, await move]).toEqual([true, []]);
	group.name = "Second";
	const back = window.move(["assets/one.scene", "assets/two.scene"]);
	// The save begins after the move and must write to `assets/two.scene`. If it used the path
	// from before the move, `one.scene` would appear again.
	expect([await saveProject(window.editor), await back]).toEqual([true, []]);
	expect(Object.keys(await readFolder(project())).filter((path) => /main\.scene|one\.scene/.test(path))).toEqual([]);
	expect((await readFolder(inProject("assets/two.scene")))["nodes/group.json"]).toContain("Second");
	expect(trouble(window.lines)).toEqual([]);
});

test("a scene that another window saves moves when all of it is written", async () => {
	await createProject();
	const [window, other] = [await open(), await openScene()];
	for (const node of other.scene.transformNodes) {
		node.name += ", edited";
	}
	let moving: ReturnType<typeof window.move> | undefined;
	// The shell calls this before each change on the disk, so it runs many times during a save.
	// `??=` starts the move at the first matching change only, and the save goes on without
	// waiting for it here.
	shell.beforeChange = (_, path) => {
		// In the middle of the save.
		if (path.startsWith(join(scenePath(), ".save"))) {
			moving ??= window.move(["assets/main.scene", "assets/one.scene"]);
		}
	};
	expect([await other.save(), await moving]).toEqual([true, []]);
	expect(existsSync(scenePath())).toBe(false);
	const saved = await readFolder(inProject("assets/one.scene"));
	expect(saved["nodes/group.json"]).toContain("Group, edited");
	// Names with a dot at the start are those of the save's temporary files and the like. None of
	// them may travel along with the scene.
	expect((await readdir(inProject("assets/one.scene"))).filter((name) => name.startsWith("."))).toEqual([]);
});

test("a save that comes while its scene moves leaves nothing under the old name", async () => {
	await createProject();
	const [window, other] = [await open(), await openScene()];
	let saving: Promise<unknown> | undefined;
	shell.beforeChange = (_, path) => {
		if (path === join(scenePath(), lockFileName)) {
			// The rejection is turned into its message at once. The save may fail long before
			// `saving` is awaited, and until then it would count as an unhandled rejection.
			saving ??= other.save().catch((error: Error) => error.message);
		}
	};
	expect(await window.move(["assets/main.scene", "assets/one.scene"])).toEqual([]);
	expect(await saving).toContain("is gone");
	expect(existsSync(scenePath())).toBe(false);
});

test("a save that has already found its scene when that moves leaves nothing under the old name", async () => {
	await createProject();
	const { save } = await openScene();
	// The real function is taken out before the spy replaces it. Otherwise the replacement would
	// call itself.
	const { stat } = files;
	const look = vi.spyOn(files, "stat").mockImplementation(async (path) => {
		const status = await stat(path);
		// The status is read first, then the folder is renamed, and the save receives an answer
		// that is already outdated. The spy is removed before the rename, so this happens once.
		// Since the folder is renamed directly, no lock and no list of moves can warn the save.
		if (path === scenePath()) {
			look.mockRestore();
			await rename(path, inProject("assets/one.scene"));
		}
		return status;
	});
	await expect(save()).rejects.toThrow("is gone");
	expect(existsSync(scenePath())).toBe(false);
});

test("a scene moves together with a link to it", async () => {
	await createProject();
	// The link's target is relative to the folder that contains the link. In `assets/levels` it
	// leads to the scene again only because that is moved there too.
	await symlink("main.scene", inProject("assets/current.scene"));
	await mkdir(inProject("assets/levels"));
	const { moveTogether } = await open();
	expect(
		await moveTogether(["assets/main.scene", "assets/levels/main.scene"], ["assets/current.scene", "assets/levels/current.scene"]),
	).toEqual([]);
	// `existsSync` follows links, so this is true only if the moved link leads to a whole scene.
	expect(existsSync(inProject("assets/levels/current.scene/config.json"))).toBe(true);
});

test("a copy of a scene has its name only when it is whole", async () => {
	await createProject();
	const copy = inProject("assets/copy.scene");
	// With every rename failing, the copy can't receive its final name. What was written until
	// then must be removed again, also under a hidden name.
	shell.beforeChange = (operation) => {
		if (operation === "files.rename") {
			throw new Error("The disk is full.");
		}
	};
	await expect(copyScene(project(), scenePath(), copy)).rejects.toThrow("The disk is full.");
	expect((await readdir(inProject("assets"))).filter((name) => /copy|^\./.test(name))).toEqual([]);

	shell.beforeChange = () => {};
	await copyScene(project(), scenePath(), copy);
	const copied = await readFolder(copy);
	expect(Object.keys(copied)).toEqual(Object.keys(await readFolder(scenePath())));
	expect(JSON.stringify(copied)).not.toContain("assets/main.scene");
});

const refusals: [what: string, pair: [from: string, to: string], reason: RegExp][] = [
	["onto a taken name", ["assets/sky.hdr", "assets/sky.hdr.env"], /already/],
	["from where nothing is", ["assets/gone.png", "assets/textures/gone.png"], /not there/],
	["to where the disk takes nothing", ["assets/sky.hdr", "assets/textures/wood.png/sky.hdr"], /ENOTDIR|not a directory/],
	["into itself", ["assets/textures", "assets/textures/deep/textures"], /into itself/],
	["of the project file", ["project.kvleditor", "assets/project.kvleditor"], /open project/],
];

// The refused pair shares one call with a valid one, so one failure must neither stop the other
// move nor undo it.
test.each(refusals)("a move %s changes nothing, and the others happen", async (_, pair, reason) => {
	await createProject();
	const before = await readFolder(project());
	const window = await open();
	const failures = await window.moveTogether(pair, ["assets/table.material", "assets/desk.material"]);
	expect(failures).toEqual([expect.stringMatching(reason)]);
	const after = await readFolder(project());
	const { "assets/table.material": table, ...others } = before;
	// Every earlier file must still have its path and text, and the material's text must be found
	// under its new name. `toMatchObject` passes over additional files.
	expect(after).toMatchObject({ ...others, "assets/desk.material": table });
	// Only the move that happened is recorded. A recorded refusal would send references to a path
	// where nothing was put.
	expect([...(await listRecordedMoves(project())).keys()]).toEqual(["assets/table.material"]);
});

test("an asset that takes the name of a moved one is not mistaken for it", async () => {
	await createProject();
	const window = await open();
	// The second move puts another file at the path that the first one has left. A reference to
	// the old image must end at `oak.png`, although a file exists again at the path it named.
	expect(
		await window.move(["assets/textures/wood.png", "assets/textures/oak.png"], ["assets/sky.hdr", "assets/textures/wood.png"]),
	).toEqual([]);
	expect(await readFile(inProject("assets/table.material"), "utf8")).toContain("assets/textures/oak.png");
	// `assets/textures/wood.png` is an old path and a present one at once. It is not listed, since
	// a scene that names it now may mean the new file.
	expect((await findMovedPaths(project())).map(([oldPath]) => oldPath)).toEqual(["assets/sky.hdr"]);
	// The scene's own files were rewritten, and are nobody else's.
	expect(await window.save()).toBe(true);
	expect(trouble(window.lines)).toEqual([]);
});

test("whenever the application ends during a move, every asset has one place and is found there", async () => {
	// Each round lets the application end one change later: at the first, at the second, and so
	// on. The loop stops after the first round in which the move and the rewriting finish before
	// that change, and this round is checked like the others.
	for (let end = 1, isInterrupted = true; isInterrupted; end++) {
		await createProject();
		const window = await open();
		// Creating and opening the project changes files, too. The count starts anew here, so that
		// `end` counts only changes of the move.
		shell.changes = 0;
		shell.endsAtChange = end;
		const moves = [
			{ from: inProject("assets/textures"), to: inProject("assets/pictures") },
			{ from: inProject("assets/sky.hdr"), to: inProject("assets/night.hdr") },
		];
		const done = moveAssetsNow(window.editor, moves)
			.then(() => waitForRewriting(project()))
			.then(() => false);
		isInterrupted = await Promise.race([done, shell.ended().then(() => true)]);
		shell.reset();
		// The image must exist at exactly one of its two places. Which one depends on how far the
		// move came, and the reopened scene has to name that one.
		const found = ["assets/textures/wood.png", "assets/pictures/wood.png"].filter((path) => existsSync(inProject(path)));
		expect(found, `ended at change ${end}`).toHaveLength(1);
		expect(describeUses(await open()).texture, `ended at change ${end}`).toBe(found[0]);
		// Remains of this round would mix with the next one, which creates the project again in
		// the same folder.
		await rm(inProject("assets"), { recursive: true });
		await mkdir(scenePath(), { recursive: true });
	}
}, 60_000);

test("scripts go on finding what they import when they are moved, or what they import is", async () => {
	await createScene();
	const { moveTogether, move } = await open();
	// The imports vary in quotes, ending, a query, a doubled slash, and a folder that stands for
	// its `index.ts`. The path in the comment of `door.ts` is no import and must stay as it is.
	const before: Record<string, string> = {
		"src/door.ts": 'import { ease } from "./util";\nimport "./styles.css?inline";\nimport wood from "../assets/wood.png";\n// "./util"',
		"src/util.ts": "export const ease = 1;",
		"src/styles.css": "",
		"src/house/index.ts": 'export * from "../door";\nconst later = () => import("../util.js");',
		"src/house/room.ts": "export { ease } from '..//util'; import './index';",
		"src/main.ts": 'import "./house"; import "korvale";',
	};
	for (const folder of ["house", "doors", "buildings", "tools"]) {
		await mkdir(inProject(`src/${folder}`), { recursive: true });
	}
	for (const [name, text] of Object.entries(before)) {
		await writeFile(inProject(name), text);
	}
	const read = (name: string) => readFile(inProject(name), "utf8");
	// Both moves happen in one call, and `house/index.ts` imports `door.ts`, so its import depends
	// on both new places: `../door` becomes `../../doors/door`.
	expect(await moveTogether(["src/door.ts", "src/doors/door.ts"], ["src/house", "src/buildings/house"])).toEqual([]);
	expect(await read("src/doors/door.ts")).toBe(
		'import { ease } from "../util";\nimport "../styles.css?inline";\nimport wood from "../../assets/wood.png";\n// "./util"',
	);
	expect(await read("src/buildings/house/index.ts")).toBe(
		'export * from "../../doors/door";\nconst later = () => import("../../util.js");',
	);
	// `./index` moved along with the importing file and stays. The other import is written anew,
	// which also removes its doubled slash.
	expect(await read("src/buildings/house/room.ts")).toBe("export { ease } from '../../util'; import './index';");
	expect(await read("src/main.ts")).toBe('import "./buildings/house"; import "korvale";');

	// The file gets another name and folder, but each import keeps its style: with `.js` where it
	// had that, without an ending where it had none.
	expect(await move(["src/util.ts", "src/tools/easing.ts"])).toEqual([]);
	expect(await read("src/buildings/house/index.ts")).toContain('import("../../tools/easing.js")');
	expect(await read("src/doors/door.ts")).toContain('from "../tools/easing"');
	expect(
		await move(["src/tools/easing.ts", "src/util.ts"], ["src/doors/door.ts", "src/door.ts"], ["src/buildings/house", "src/house"]),
	).toEqual([]);
	// After all moves are reversed, the texts must equal the first ones exactly. `room.ts` isn't
	// compared, because its doubled slash doesn't come back.
	expect(await read("src/door.ts")).toBe(before["src/door.ts"]);
	expect(await read("src/house/index.ts")).toBe(before["src/house/index.ts"]);
});
