/*
 * Opens, changes and saves a scene folder on disk, to check how GUIs are tied to their layouts.
 * Each test starts with a layout among the assets and an entry in the scene folder that names it.
 * `open` loads the scene and picks out its GUI, and `readEntry` shows what a save has left of the
 * entry. The tests differ in what happens to the layout or the GUI in between: renamed, removed,
 * moved, deleted or damaged.
 */
import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { AdvancedDynamicTexture, Text } from "korvale-gui";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createScene, openScene, project, readFolder, scenePath, startWithSceneFolder, trouble } from "../../tests/support/scene-folder.ts";
import { takeOut } from "../editor/edits/take-out.ts";
import { showReturnedGuis } from "../project/reload/gui.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";

// Vitest lifts these calls above the imports, so the modules imported above already get the
// replacements.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("../project/progress.tsx", () => import("../../tests/support/progress.ts"));

startWithSceneFolder();

const layoutPath = () => join(project(), "assets/menu.gui");
/**
 * The loader takes the number from this file name, so it has to equal the `uniqueId` of the layout
 * below.
 */
const entry = "gui/4711.json";

/** A saved scene that names a layout with one control. */
beforeEach(async () => {
	const { scene } = await createScene();
	// This GUI only serves to produce the serialized content. The layout is called "Menu" and the
	// entry "Main menu", which shows that the entry's name wins.
	const gui = AdvancedDynamicTexture.CreateFullscreenUI("Menu", true, scene);
	gui.root.add(new Text("title"));
	await writeFile(layoutPath(), JSON.stringify({ name: "Menu", uniqueId: 4711, guiType: "fullscreen", content: gui.serializeContent() }));
	await mkdir(join(scenePath(), "gui"), { recursive: true });
	await writeFile(join(scenePath(), entry), JSON.stringify({ relativePath: "menu.gui", name: "Main menu" }));
});

async function open() {
	const window = await openScene();
	const gui = window.scene.textures.find((texture) => texture instanceof AdvancedDynamicTexture);
	return { ...window, gui };
}

/**
 * Gives null when the entry is gone, so tests can tell a removed file from a changed one.
 */
const readEntry = async () => JSON.parse((await readFolder())[entry] ?? "null");

test("a scene shows the GUIs that its folder names, and saves their new names", async () => {
	const { gui, scene, save, lines } = await open();
	expect(gui).toMatchObject({ name: "Main menu", uniqueId: 4711 });
	expect([...gui!.root.walk()].map(({ name }) => name)).toContain("title");
	expect(scene.layers.map(({ texture }) => texture)).toEqual([gui]);
	gui!.name = "Start menu";
	expect(await save()).toBe(true);
	expect(trouble(lines)).toEqual([]);
	expect(await readEntry()).toEqual({ relativePath: "menu.gui", name: "Start menu" });
	// Opening once more proves that the name was read from the folder, not kept in memory.
	expect((await open()).gui?.name).toBe("Start menu");
});

test("a removed GUI leaves with its layer and its file, and comes back with both", async () => {
	const { editor, gui, scene, save } = await open();
	const putBack = takeOut(editor, [gui!]);
	expect([scene.layers.length, scene.textures.includes(gui!)]).toEqual([0, false]);
	await save();
	expect(await readEntry()).toBeNull();
	// The file was deleted by the save before, so the next save has to write it anew.
	putBack();
	expect([scene.layers.length, scene.textures.includes(gui!)]).toEqual([1, true]);
	await save();
	expect(await readEntry()).toEqual({ relativePath: "menu.gui", name: "Main menu" });
});

test("a layout that was moved is found by its number", async () => {
	await mkdir(join(project(), "assets/menus"));
	// The entry still says "menu.gui", where no layout is found any more. The search by the number
	// 4711 leads to the new path, which the save then records.
	await rename(layoutPath(), join(project(), "assets/menus/start.gui"));
	const { gui, save } = await open();
	expect(gui?.name).toBe("Main menu");
	await save();
	expect(await readEntry()).toEqual({ relativePath: "menus/start.gui", name: "Main menu" });
});

test("of a layout that holds two versions, the first one is shown", async () => {
	// The second version is an empty object without controls, so finding "title" shows that the
	// first one was taken.
	await writeFile(layoutPath(), `<<<<<<< HEAD\n${await readFile(layoutPath(), "utf8")}\n=======\n{}\n>>>>>>> main\n`);
	const { gui, lines } = await open();
	expect([...gui!.root.walk()].map(({ name }) => name)).toContain("title");
	expect(trouble(lines)).toEqual([]);
});

test("a GUI whose layout is gone has a row in the tree, and stays until it is back or removed there", async () => {
	const layout = await readFile(layoutPath());
	await rm(layoutPath());
	const { editor, gui, save, lines } = await open();
	expect(gui).toMatchObject({ name: "Main menu", uniqueId: 4711 });
	expect(trouble(lines)).toEqual([expect.stringMatching(/^warn.*assets\/menu\.gui" is missing/)]);
	// No layout has the number now, so the last known path is written again instead of being lost.
	await save();
	expect(await readEntry()).toEqual({ relativePath: "menu.gui", name: "Main menu" });
	projectConfiguration.path = join(project(), "project.kvleditor");
	// The configuration is shared by the whole module, so the path is reset even if the test
	// fails.
	onTestFinished(() => void (projectConfiguration.path = null));
	const listControls = () => [...gui!.root.walk()].map(({ name }) => name);
	await showReturnedGuis(editor);
	expect(listControls()).toEqual(["root"]);
	await writeFile(layoutPath(), layout);
	await showReturnedGuis(editor);
	expect(listControls()).toContain("title");
	takeOut(editor, [gui!]);
	await save();
	expect(await readEntry()).toBeNull();
});

// The first text isn't valid JSON. The second one is, and has the right number, but its root can't
// be turned into controls.
test.each([
	["damaged", () => writeFile(layoutPath(), "{")],
	["without controls that can be read", () => writeFile(layoutPath(), '{"uniqueId":4711,"guiType":"fullscreen","content":{"root":7}}')],
])("a layout that is %s costs one line, and the scene goes on naming it", async (_, spoil) => {
	await spoil();
	const before = await readFile(join(scenePath(), entry), "utf8");
	const { gui, scene, save, lines } = await open();
	expect([gui, scene.layers.length]).toEqual([undefined, 0]);
	expect(trouble(lines)).toEqual([expect.stringContaining("4711.json")]);
	await save();
	// The entry is compared as text: a GUI that failed to load never claims its file, and saving
	// must leave that file as it was.
	expect((await readFolder())[entry]).toBe(before);
});
