/*
 * Saves whole projects to files on disk, and checks what is written, kept, moved to the trash and
 * reported. A typical test writes a project file with `openProject`, awaits the load, edits the
 * scene or the editor's state, calls `saveProject` and reads the files again. Where a test is
 * about the scene's files, `createScene` has put a scene there before, and `compare` shows whether
 * its folder has changed. The shell is one for tests: its `trash` and `beforeChange` let a test
 * make an operation fail.
 */
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, rmdir, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { digests, files } from "desktop-shell/page";
import { Animation, AnimationGroup, MeshBuilder, PBRMaterial, Texture, TransformNode } from "korvale";
import { expect, onTestFinished, test, vi } from "vitest";
import { shell } from "../../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import {
	compare,
	createScene,
	project,
	readFolder,
	scenePath,
	startWithSceneFolder,
	trouble,
} from "../../../tests/support/scene-folder.ts";
import { configureEmbeddedTexture } from "../../loader/embedded-textures.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { wait } from "../../tools/tools.ts";
import { toast } from "../../ui/toaster.tsx";
import { loadProject } from "../load/project.ts";
import { loadScene } from "../load/scene.ts";
import { toMaterialText } from "../material-files.ts";
import { hasUnsavedSettings, readSnapping, saveProjectConfiguration } from "./project-file.ts";
import { saveProject } from "./save.ts";
import { saveScene } from "./scene.ts";

// Vitest moves these calls above the imports, so the modules under test get the replacements
// although they are imported earlier.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));
vi.mock("../../tools/dom.ts", () => ({ commitTypedText() {} }));
vi.mock("../load/trust.ts", () => ({ askForTrust: async () => false, prepareOnceTrusted() {} }));

// Notices ask for it.
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

startWithSceneFolder();

async function openProject(settings: object) {
	const path = join(project(), "project.kvleditor");
	await writeFile(path, JSON.stringify(settings));
	const window = createSceneEditor();
	// The load isn't awaited, so that a test can act while it runs. The promise travels inside an
	// object, because an async function that returned it directly would wait for it.
	const opening = loadProject(window.editor, path);
	return { ...window, path, opening };
}

const readProject = async (path: string) => JSON.parse(await readFile(path, "utf8"));

test("a save keeps what the window knows nothing of", async () => {
	await createScene();
	const { editor, path, opening } = await openProject({ plugins: [], lastOpenedScene: "/assets/main.scene", isWebGPU: true, mine: 1 });
	await opening;
	expect(await saveProject(editor)).toBe(true);
	// The file had no package manager, so the window's own counts as new and is added. `mine`
	// means nothing to the editor and comes through the merge from the file.
	expect(await readProject(path)).toMatchObject({ packageManager: "yarn", lastOpenedScene: "/assets/main.scene", isWebGPU: true, mine: 1 });
});

test("a save waits for the images of a model that has just arrived, which would else be in the files of all its meshes", async () => {
	await createScene();
	const { editor, scene, path, opening } = await openProject({ plugins: [], lastOpenedScene: "/assets/main.scene" });
	await opening;
	projectConfiguration.path = path;
	// The configuration is shared by the whole module, so the path must not outlast this test.
	onTestFinished(() => void (projectConfiguration.path = null));
	const material = new PBRMaterial("wood", scene);
	MeshBuilder.CreateBox("crate", {}, scene).material = material;
	const texture = new Texture(null, scene);
	Object.assign(texture, { _buffer: new Uint8Array([1, 2, 3]), mimeType: "image/png", url: "data:wood", name: "data:wood" });
	material.albedoTexture = texture;
	// The digest takes 300 ms, so the save begins while the image is still being dealt with.
	vi.spyOn(digests, "md5").mockImplementation(async () => {
		await wait(300);
		return "slow";
	});
	// Not awaited on purpose: the save has to find out by itself that there is something to wait
	// for.
	void configureEmbeddedTexture(texture, join(project(), "assets/crate.glb"));
	await saveProject(editor);
	// "AQID" is the Base64 text of the bytes 1, 2, 3 from above. If a file contains it, the image
	// was embedded there instead of being referred to by its file name.
	const holds = Object.values(await readFolder()).map((text) => [text.includes("editor-generated_slow.png"), text.includes("AQID")]);
	expect([holds.some(([name]) => name), holds.some(([, image]) => image)]).toEqual([true, false]);
});

test("a save of one edit lists the files of its scene when it begins and before it writes, and no third time", async () => {
	await createScene();
	const { editor, scene } = createSceneEditor();
	await loadScene(editor, project(), scenePath());
	scene.getMeshById("sphere")!.position.x = 7;
	const list = vi.spyOn(files, "listTree");
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	expect(list.mock.calls.filter(([folder]) => folder === scenePath())).toHaveLength(2);
	list.mockRestore();
});

test("a recording is turned into text again only when it has changed", async () => {
	await createScene();
	const first = createSceneEditor();
	const group = new AnimationGroup("walk", first.scene);
	const recording = new Animation("x", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT);
	recording.setKeys(Array.from({ length: 100 }, (_, frame) => ({ frame, value: frame })));
	group.addTargetedAnimation(recording, new TransformNode("figure", first.scene));
	await saveScene(first.editor, project(), scenePath());

	// A second editor opens what the first has saved, so the counts below concern a recording that
	// was read from files.
	const { editor, scene } = createSceneEditor();
	await loadScene(editor, project(), scenePath());
	const serialize = vi.spyOn(AnimationGroup.prototype, "serialize");
	const countTexts = async () => {
		serialize.mockClear();
		expect(await saveScene(editor, project(), scenePath())).toBe(true);
		// Calls with a truthy first argument don't count as turning the recording into text, so
		// they are left out.
		return serialize.mock.calls.filter(([describeRecording]) => !describeRecording).length;
	};
	// The first save after opening isn't judged; the counts start from the one that follows it.
	await countTexts();
	expect(await countTexts()).toBe(0);
	const opened = scene.getAnimationGroupByName("walk")!;
	opened.name = "run";
	expect(await countTexts()).toBe(1);
	// The key is changed in place, and nothing announces it. The save has to notice by itself that
	// frame 50 has the value 7 instead of 50.
	opened.targetedAnimations[0]!.animation.getKeys()[50]!.value = 7;
	expect(await countTexts()).toBe(1);
	const files = await readFolder();
	expect(Object.values(files).filter((text) => text.includes('{"frame":50,"value":7}'))).toHaveLength(1);
	serialize.mockRestore();
});

/** Of the same kind, and different. */
function change(value: unknown): unknown {
	if (Array.isArray(value)) {
		// The extra entry makes even an empty list differ: [] becomes a list with the plug-in
		// "waves".
		return [...value.map(change), { nameOrPath: "waves" }];
	}
	if (typeof value === "object" && value !== null) {
		return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, change(part)]));
	}
	// For example, true becomes false, 4 becomes 5, and "npm" becomes "other npm".
	return typeof value === "boolean" ? !value : typeof value === "number" ? value + 1 : `other ${value}`;
}

test("a project opens with every setting that a save writes", async () => {
	const { editor, path, opening } = await openProject({});
	await opening;
	await saveProject(editor);
	// The version is set aside because a save writes that of the running editor. A raised build
	// number can stay in the comparison: a save keeps the higher one.
	const { version, ...settings } = await readProject(path);
	const changed = change(settings);
	const again = await openProject(changed as object);
	await again.opening;
	// Otherwise the save would leave there what the window doesn't know.
	await rm(path);
	await saveProject(again.editor);
	expect(await readProject(path)).toEqual({ ...(changed as object), version });
});

test("a save writes only the settings that were changed here, plug-ins one by one", async () => {
	const settings = {
		plugins: [{ nameOrPath: "a" }, { nameOrPath: "b" }],
		version: "5.5.3",
		packageManager: "npm",
		compressedTextureQuality: "fast",
	};
	const { editor, path, opening } = await openProject(settings);
	await opening;
	// Against the file that was opened, this removes "a", keeps "b" and adds two. The path inside
	// the project is absolute here, and is expected to be relative in the file.
	editor.setState({ plugins: ["b", join(project(), "plugins/own"), "/elsewhere"], compressedEtc2Enabled: true });
	expect(hasUnsavedSettings(editor)).toBe(true);
	const colleagues = {
		plugins: [{ nameOrPath: "theirs" }, ...settings.plugins],
		packageManager: "pnpm",
		compressedTexturesEnabled: true,
		gizmoSnap: { translationStep: 5 },
	};
	// The others have added "theirs" and still have "a". Their package manager and snapping differ
	// too, while this window has touched neither.
	await writeFile(path, JSON.stringify({ ...settings, ...colleagues }));
	expect(await saveProject(editor)).toBe(true);
	// Both sides' changes are joined: "theirs" was added there, "a" was removed here, "b" is
	// common, and the last two were added here.
	const expected = {
		...colleagues,
		plugins: ["theirs", "b", "./plugins/own", "/elsewhere"].map((nameOrPath) => ({ nameOrPath })),
		compressedTextureQuality: "fast",
		compressedEtc2Enabled: true,
	};
	expect(await readProject(path)).toMatchObject(expected);
	// The window keeps "npm" although the file says "pnpm": a save doesn't bring other people's
	// settings into the running editor.
	expect([editor.state.packageManager, hasUnsavedSettings(editor)]).toEqual(["npm", false]);

	// What the window still shows otherwise is no edit.
	expect(await saveProject(editor)).toBe(true);
	expect(await readProject(path)).toMatchObject(expected);

	// Without a file, the merge starts from an empty record, and no setting counts as removed by
	// others. The window's own three plug-ins are written, and "theirs" is gone with the file.
	await rm(path);
	expect(await saveProject(editor)).toBe(true);
	expect((await readProject(path)).plugins).toHaveLength(3);
});

test("a project file with marks of which git knows nothing opens with its first version, and goes to the trash when it is saved", async () => {
	await createScene();
	const path = join(project(), "project.kvleditor");
	const scenes = '<<<<<<< HEAD\n"lastOpenedScene": "/assets/main.scene",\n=======\n"lastOpenedScene": "/assets/b.scene",\n>>>>>>> theirs\n';
	const plugins = '"plugins": [\n<<<<<<< HEAD\n{ "nameOrPath": "a" }\n=======\n{ "nameOrPath": "b" }\n>>>>>>> theirs\n],\n';
	const conflict = `{\n${plugins}${scenes}"mine": 1\n}`;
	await writeFile(path, conflict);
	const { editor, lines } = createSceneEditor();
	await loadProject(editor, path);
	expect(editor.layout.preview.loadedScenePath).toBe(scenePath());
	expect(editor.state.plugins).toEqual(["a"]);
	// Choosing the first version changes the text, which is reason enough for the save to replace
	// the file by way of the trash instead of overwriting it.
	expect(await saveProject(editor)).toBe(true);
	expect(await readProject(path)).toMatchObject({
		plugins: [{ nameOrPath: "a" }],
		lastOpenedScene: "/assets/main.scene",
		mine: 1,
	});
	expect(await readFile(join(shell.trash!, "project.kvleditor"), "utf8")).toBe(conflict);
	expect(trouble(lines)).toEqual([expect.stringMatching(/project\.kvleditor.*in the trash/)]);
});

test("the scene is saved even if the project file can't be", async () => {
	await createScene();
	const { editor, scene, path, opening, lines } = await openProject({ plugins: [], lastOpenedScene: "/assets/main.scene" });
	await opening;
	await writeFile(path, "{ damaged");
	// Without a trash, the damaged file can't be moved away. It then has to stay, since replacing
	// it would destroy the only copy.
	shell.trash = null;
	scene.getNodeById("box")!.name = "Edited box";
	// False stands for the project file alone here: the edited box has reached its own file, as
	// the check below shows.
	expect(await saveProject(editor)).toBe(false);
	expect(await readFile(path, "utf8")).toBe("{ damaged");
	expect(await readFile(join(scenePath(), "meshes/box.json"), "utf8")).toContain('"Edited box"');
	expect(trouble(lines)).toEqual([expect.stringMatching(/settings were not saved.*can't be moved to the trash/)]);
});

test("the first save of a new project leaves its file as it is", async () => {
	const template = await readFile(new URL("../../../templates/shared/project.kvleditor", import.meta.url), "utf8");
	const { editor, path, opening } = await openProject(JSON.parse(template));
	await opening;
	// `openProject` has written the settings in a single line. The template's own text is put
	// back, because the comparison below is made character by character, and a save that finds
	// equal values doesn't write.
	await writeFile(path, template);
	expect(await saveProject(editor)).toBe(true);
	expect(await readFile(path, "utf8")).toBe(template);
});

test("without the scene that was open last, work goes into a new one, and the project file keeps the name until then", async () => {
	// Git doesn't know of its preview image.
	await mkdir(join(project(), "assets/on a branch.scene"));
	await writeFile(join(project(), "assets/on a branch.scene/preview.png"), "picture");
	const { editor, scene, path, opening, lines } = await openProject({ lastOpenedScene: "/assets/on a branch.scene" });
	await opening;
	expect(trouble(lines)).toEqual([expect.stringContaining('Scene "/assets/on a branch.scene" does not exist.')]);
	expect(await saveProject(editor)).toBe(true);
	// Nothing was made yet, so there is no scene to name. The merge then keeps the name from the
	// file, and the scene can be found again once its branch is back.
	expect((await readProject(path)).lastOpenedScene).toBe("/assets/on a branch.scene");

	new TransformNode("work", scene);
	expect(await saveProject(editor)).toBe(true);
	expect((await readProject(path)).lastOpenedScene).toBe("/assets/New Scene.scene");
	expect(await readdir(join(project(), "assets/New Scene.scene/nodes"))).toHaveLength(1);
});

test("texts that git has checked out with other line ends stay as they are", async () => {
	const { scene } = await createScene();
	const { editor, path, opening } = await openProject({ lastOpenedScene: "/assets/main.scene" });
	await writeFile(join(project(), "assets/wood.material"), toMaterialText(scene.getMaterialById("wood")!));
	await opening;
	// This save brings all files into the form that the editor writes. After that, line ends are
	// the only difference that the second window meets.
	expect(await saveProject(editor)).toBe(true);
	const names = await readdir(project(), { recursive: true });
	const texts = names.filter((name) => /(\.json|\.material|project\.kvleditor)$/.test(name) && !name.startsWith(".")); // git ignores notes
	const checkedOut = new Map<string, string>();
	for (const name of texts) {
		checkedOut.set(name, (await readFile(join(project(), name), "utf8")).replaceAll("\n", "\r\n"));
		await writeFile(join(project(), name), checkedOut.get(name)!);
	}

	const again = createSceneEditor();
	await loadProject(again.editor, path);
	expect(await saveProject(again.editor)).toBe(true);
	const changed: string[] = [];
	for (const name of texts) {
		if ((await readFile(join(project(), name), "utf8")) !== checkedOut.get(name)) {
			changed.push(name);
		}
	}
	expect(changed).toEqual([]);
	expect(trouble(again.lines)).toEqual([]);
});

test("two saves at once are one", async () => {
	await createScene();
	const { editor, opening, lines } = await openProject({ plugins: [], lastOpenedScene: "/assets/main.scene" });
	await opening;
	// The second call comes while the first is still running. The files would look the same after
	// two saves, so the console has to tell.
	await Promise.all([saveProject(editor), saveProject(editor)]);
	expect(lines.filter((line) => line.includes("Saving project"))).toHaveLength(1);
});

test("what was made while no scene was open is saved as a new one", async () => {
	// An empty folder already has the name that a new scene would get, so the work is expected in
	// "New Scene 1".
	await mkdir(join(project(), "assets/New Scene.scene"));
	const { editor, scene, path, opening } = await openProject({ plugins: [] });
	await opening;
	expect(await saveProject(editor)).toBe(true);
	// With no scene in the window or in the file, the value is undefined, and JSON leaves the key
	// out.
	expect(await readProject(path)).not.toHaveProperty("lastOpenedScene");

	new TransformNode("work", scene);
	expect(await saveProject(editor)).toBe(true);
	expect((await readProject(path)).lastOpenedScene).toBe("/assets/New Scene 1.scene");
	const [file] = await readdir(join(project(), "assets/New Scene 1.scene/nodes"));
	expect(await readFile(join(project(), "assets/New Scene 1.scene/nodes", file!), "utf8")).toContain('"work"');
});

// A project file can name anything; none of it may be taken for a scene and emptied by the next save.
test.each(["/", "/assets", "/assets/.scene", "/../outside.scene"])("%s is no scene", async (name) => {
	const { saved } = await createScene();
	const outside = `${project()}.scene`;
	await mkdir(outside);
	onTestFinished(() => rmdir(outside)); // still empty
	// Only the last case is changed: for a project folder "p", "/../outside.scene" becomes
	// "/../p.scene", which is the folder made above, next to the project.
	const lastOpenedScene = name.replace("outside", basename(project()));
	await mkdir(join(project(), "assets/.scene"));
	await writeFile(join(project(), "assets/wood.png"), "wood");
	const { editor, opening, lines } = await openProject({ lastOpenedScene });
	await opening;
	expect(trouble(lines)).toHaveLength(1);
	// The scene wasn't loaded, so the save can't be a full success. What matters is that neither
	// the real scene nor the image in the assets has changed.
	expect(await saveProject(editor)).toBe(false);
	expect(compare(saved, await readFolder())).toEqual([]);
	expect(await readFile(join(project(), "assets/wood.png"), "utf8")).toBe("wood");
});

test("a save during a load, or after one that failed, touches no file of the scene", async () => {
	const { saved } = await createScene();
	const { editor, opening, lines } = await openProject({ plugins: [], lastOpenedScene: "/assets/main.scene" });
	// Looks every millisecond, so as to catch the moment when the scene has begun to load and
	// isn't there yet.
	await vi.waitFor(() => expect(lines.join()).toMatch(/Loading scene/), { interval: 1 });
	expect(await saveProject(editor)).toBe(false);
	await opening;
	expect(lines.join("\n")).toMatch(/warn: Only the project file was saved/);
	expect(compare(saved, await readFolder())).toEqual([]);

	await writeFile(join(scenePath(), "config.json"), "");
	await writeFile(join(scenePath(), "config.json"), saved["config.json"]!, "latin1");
	// Without this path, the window counts as one whose scene wasn't loaded. The box is removed as
	// well, so a save that went ahead would show in the folder.
	editor.layout.preview.loadedScenePath = null;
	editor.layout.preview.scene!.getNodeById("box")!.dispose();
	expect(await saveProject(editor)).toBe(false);
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("a scene that is closed while it is saved leaves its folder as it was", async () => {
	const { saved } = await createScene();
	const { editor, scene, opening, lines } = await openProject({ plugins: [], lastOpenedScene: "/assets/main.scene" });
	await opening;
	scene.getNodeById("box")!.name = "Edited box";
	// Not awaited, so the scene is disposed as soon as the save first waits for something. The
	// edit above makes sure that there would be something to write.
	const save = saveProject(editor);
	scene.dispose();
	expect(await save).toBe(false);
	expect(lines.at(-1)).toContain("The scene was closed while it was saved");
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("a full disk says once that nothing was saved", async () => {
	const { saved } = await createScene();
	const { editor, scene, opening, lines } = await openProject({ plugins: [], lastOpenedScene: "/assets/main.scene" });
	await opening;
	// Several objects are changed, so that one full disk could be reported several times; a single
	// message is expected.
	for (const id of ["box", "lamp", "sphere"]) {
		scene.getNodeById(id)!.name = `Other ${id}`;
	}
	const seen = lines.length;
	// Only writes to paths with ".save" in them fail, and the code is the one that Node gives for
	// a full disk.
	shell.beforeChange = (operation, path) => {
		if (operation === "files.write" && path.includes(".save")) {
			throw Object.assign(new Error("ENOSPC: no space left on device, write"), { code: "ENOSPC" });
		}
	};
	expect(await saveProject(editor)).toBe(false);
	expect(trouble(lines.slice(seen))).toEqual([
		expect.stringMatching(/Error saving project:\n Nothing of the scene was saved: the disk is full/),
	]);
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("each user snaps as they have chosen, whatever others have saved in the project file", async () => {
	const { editor, path, opening } = await openProject({ gizmoSnap: { translationStep: 5 } });
	await opening;
	const { preview } = editor.layout;
	preview.updateGizmoSnapPreferences({ ...preview.state.gizmoSnap, translationStep: 3 });
	expect(await saveProject(editor)).toBe(true);
	expect((await readProject(path)).gizmoSnap.translationStep).toBe(3);
	// The file is written anew with 8, as if by a colleague. The user's note still says 3, and it
	// is applied after the file's value.
	const again = await openProject({ gizmoSnap: { translationStep: 8 } });
	await again.opening;
	expect(again.editor.layout.preview.state.gizmoSnap.translationStep).toBe(3);

	// A scene in a window of its own follows the same choice.
	const inWindow = { ...again.editor, props: { editedScenePath: scenePath() } } as typeof editor;
	again.editor.layout.preview.updateGizmoSnapPreferences({ ...preview.state.gizmoSnap, translationStep: 7 });
	// A window with `editedScenePath` writes the note and returns before it gets to the project
	// file. So the note says 7 afterwards, while the file keeps its 8.
	await saveProjectConfiguration(inWindow);
	expect((await readSnapping(project())).translationStep).toBe(7);
	expect((await readProject(path)).gizmoSnap.translationStep).toBe(8);
});

test("a project whose folder was renamed meanwhile gets no second one", async () => {
	await createScene();
	const { editor, opening } = await openProject({ lastOpenedScene: "/assets/main.scene" });
	await opening;
	const renamed = `${project()}-renamed`;
	await rename(project(), renamed);
	// By its end, the test has given the folder its old name back; `force` lets the removal pass
	// when there is nothing to remove.
	onTestFinished(() => rm(renamed, { recursive: true, force: true }));
	const tell = vi.spyOn(toast, "error");
	expect(await saveProject(editor)).toBe(false);
	const [, notice] = tell.mock.lastCall!;
	expect(notice?.description).toContain("is gone. If it was renamed");
	// Writing to the old path must not create the folder again, or there would be two projects.
	expect(existsSync(project())).toBe(false);

	// The next save has its own answer.
	await rename(renamed, project());
	const dismiss = vi.spyOn(toast, "dismiss");
	expect(await saveProject(editor)).toBe(true);
	// The notice of the failed save is taken away by its id once a save succeeds, so that it
	// doesn't contradict the new result.
	expect(dismiss).toHaveBeenCalledWith(notice?.id);
});
