/*
 * Checks that a material, GUI or effect looks the same wherever it is shown: in the scene itself,
 * in two links to one house scene, and in the exported game. The helpers save that house with a
 * file for nearly each of its materials, link it twice and add a box of the scene's own. The tests
 * then edit here, or write over the files as another program would, and compare the copies. Edits
 * reach the links a frame later, so they wait for one before they look.
 */
import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
	Animation,
	AnimationGroup,
	Color3,
	type Material,
	MeshBuilder,
	NodeMaterial,
	NodeParticleSystemSet,
	NullEngine,
	PBRMaterial,
	type PlainRecord,
	Scene,
	StandardMaterial,
} from "korvale";
import { AdvancedDynamicTexture, Text } from "korvale-gui";
import { WaterMaterial } from "korvale-materials";
import { beforeEach, expect, test, vi } from "vitest";
import { exportGame, openGame } from "../../../tests/support/node-game.ts";
import { openScene, project, scenePath, startWithOpenProject, trouble } from "../../../tests/support/scene-folder.ts";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { reloadAsset } from "../../assets/reload.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { applyMaterialAssetToObject } from "../../editor/edits/apply-material.ts";
import { loadImportedParticleSystemFile } from "../../editor/edits/apply-particle-set.ts";
import { createObjects } from "../../editor/edits/create-objects.ts";
import { followEdits } from "../../editor/edits/followers.ts";
import type { Editor } from "../../editor/main.tsx";
import type { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { meshesHandlers } from "../../mcp/tools/meshes.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { previewAnimations, stopAnimations } from "../../tools/scene/animation-preview.ts";
import { isLinked, listOwn, listShown } from "../../tools/scene/contents.ts";
import { clearUndoRedo, noteOtherEdit, onEditedObservable, registerSimpleUndoRedo, registerUndoRedo, undo } from "../../tools/undoredo.ts";
import { exportProject } from "../export/export.ts";
import { applyImportedGuiFile } from "../load/gui.ts";
import { loadScene } from "../load/scene.ts";
import { createSceneLink } from "../load/scene-link.ts";
import { saveScene } from "../save/scene.ts";
import { reloadSceneLinks } from "./scene-links.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithOpenProject();
// The undo history outlives a test, and a leftover step would be what the next undo() takes back.
beforeEach(clearUndoRedo);

const housePath = () => join(project(), "assets/house.scene");
const assetPath = (name: string) => join(project(), "assets", name);
const writeAsset = (name: string, record: PlainRecord) => writeFile(assetPath(name), JSON.stringify(record));

const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** A window in which all follows edits as in the application. */
function openWindow() {
	const window = createSelectingEditor();
	const { graph, preview } = window.editor.layout;
	Object.assign(graph, { refresh: async () => {} });
	Object.assign(preview, { icons: null });
	// Only windows made here pass edits on to links. The house is saved from an editor without
	// this, so nothing reacts while its files are made.
	followEdits(window.editor);
	return window;
}

/** Saves "house.scene", whose meshes use these materials. All have files, but for "plaster". */
async function saveHouse(make: (scene: Scene) => Material[]): Promise<void> {
	const { editor, scene } = createSelectingEditor();
	for (const material of make(scene)) {
		// A box for each material, so that the house has a mesh that wears it. Tests find them by
		// name, as in "brick wall".
		const wall = giveNewIds(MeshBuilder.CreateBox(`${material.name} wall`, {}, scene));
		wall.material = giveNewIds(material);
	}
	await mkdir(housePath(), { recursive: true });
	// A test that writes "menu.gui" before it opens the houses gets the menu into the house, and
	// so into both links.
	if (existsSync(assetPath("menu.gui"))) {
		await applyImportedGuiFile(editor, assetPath("menu.gui"));
	}
	expect(await saveScene(editor, project(), housePath())).toBe(true);
	for (const material of listOwn(scene, "materials").filter(({ name }) => name !== "plaster")) {
		// The record carries the ids of the material in the house, by which a file and its copies
		// are recognized as one.
		await writeAsset(`${material.name}.material`, material.serialize());
	}
}

const makeBrick = (scene: Scene) => Object.assign(new PBRMaterial("brick", scene), { albedoColor: new Color3(1, 0, 0) });

/** Two links to the house, and an own box. */
async function openBesideHouses(
	make: (scene: Scene) => Material[] = (scene) => [makeBrick(scene), new StandardMaterial("plaster", scene)],
) {
	await saveHouse(make);
	const window = openWindow();
	const { editor, scene } = window;
	// Two links to one file show each house material twice. With the copy that the box may wear,
	// that makes the three entries in many of the lists below.
	const links = [await createSceneLink(editor, housePath()), await createSceneLink(editor, housePath())] as SceneLinkNode[];
	const box = giveNewIds(MeshBuilder.CreateBox("own", {}, scene));
	// Applying the file gives the scene a material of its own, beside those of the links.
	const wear = (name: string) => applyMaterialAssetToObject(editor, box, assetPath(`${name}.material`));
	return { ...window, links, box, wear, save: () => saveScene(editor, project(), scenePath()) };
}

/**
 * One "r,g,b" text for each shown material of that name, linked ones included: pure green in both
 * links and on the box gives "0,1,0" three times.
 */
const colorsOf = (scene: Scene, name = "brick") =>
	listShown(scene, "materials")
		.filter((material) => material.name === name)
		.map((material) => (material as PBRMaterial).albedoColor.asArray().join());

function paint(material: Material | null, color: Color3): void {
	const { albedoColor } = material as PBRMaterial;
	// Puts a new colour object in place of the old one, as a step that undo() can take back.
	// executeRedo applies it at once.
	registerSimpleUndoRedo({ object: material!, property: "albedoColor", oldValue: albedoColor, newValue: color, executeRedo: true });
}

test("a mesh that gets the material of a linked one has it for good, and all of them have one colour", async () => {
	const { editor, scene, box, links, wear, save } = await openBesideHouses();
	await wear("brick");
	const brick = box.material!;
	const { uniqueId } = JSON.parse(await readFile(assetPath("brick.material"), "utf8"));
	// The scene's own copy takes over the unique id of the file.
	expect([isLinked(brick), brick.uniqueId]).toEqual([false, uniqueId]);
	const materials = listShown(scene, "materials");
	// Although three bricks come from one file, no two shown materials may have the same unique id
	// or id.
	expect(new Set(materials.map(({ uniqueId }) => uniqueId)).size).toBe(materials.length);
	expect(new Set(materials.map(({ id }) => id)).size).toBe(materials.length);

	const [green, blue] = [new Color3(0, 1, 0), new Color3(0, 0, 1)];
	paint(brick, green);
	await frame();
	expect(colorsOf(scene)).toEqual(["0,1,0", "0,1,0", "0,1,0"]);
	paint(brick, blue);
	// Takes back blue only, so green from the step before must show again in the links, too.
	undo();
	await frame();
	expect(colorsOf(scene)).toEqual(["0,1,0", "0,1,0", "0,1,0"]);

	// A link that is read before the save has the file's previous colour.
	await reloadSceneLinks(editor, housePath());
	// The file is still red, as nothing has been saved. The links take the unsaved green of the
	// scene's own brick nevertheless.
	expect(colorsOf(scene)).toEqual(["0,1,0", "0,1,0", "0,1,0"]);
	expect(box.material).toBe(brick);
	expect(await save()).toBe(true);

	const again = await openScene();
	expect(trouble(again.lines)).toEqual([]);
	expect(colorsOf(again.scene)).toEqual(["0,1,0", "0,1,0", "0,1,0"]);
	// The box wears the scene's own brick, which must outlive a link that showed the same
	// material.
	links[0]!.dispose();
	expect(box.material?.isDisposed).toBe(false);
});

test("what another window or an agent makes of a material shows everywhere, but for what was changed here", async () => {
	const { editor, scene, box, wear, save } = await openBesideHouses();
	// Writes only to the disk and tells the editor nothing. The other values stay, the ids among
	// them, so the file still belongs to the same material.
	const change = async (color: number[], values: PlainRecord = {}) => {
		const record = JSON.parse(await readFile(assetPath("brick.material"), "utf8"));
		await writeAsset("brick.material", { ...record, albedoColor: color, ...values });
	};
	await change([0, 1, 0]);
	// The box doesn't wear it yet, so there are just the copies of the two links.
	expect((await reloadAsset(editor, assetPath("brick.material"))).reloaded).toBe(2);
	expect(colorsOf(scene)).toEqual(["0,1,0", "0,1,0"]);

	await wear("brick");
	await change([0, 0, 1]);
	// Reading the house again also brings the scene's own brick up to its file, as nothing was
	// edited here since.
	await reloadSceneLinks(editor, housePath());
	expect(colorsOf(scene)).toEqual(["0,0,1", "0,0,1", "0,0,1"]);

	// An edit that was saved before can still be taken back. Fields write into the colour that they show.
	const { albedoColor } = box.material as PBRMaterial;
	// These steps write into the colour object instead of replacing it. The undo below reaches the
	// material only if that still holds this very object after the reload.
	const write = (g: number) => () => void Object.assign(albedoColor, { r: 0, g, b: 1 });
	registerUndoRedo({ objects: [box.material!], redo: write(1), undo: write(0), executeRedo: true });
	expect(await save()).toBe(true);
	// The edit has been saved, so it no longer outranks the file, and black shows everywhere.
	await change([0, 0, 0]);
	await reloadSceneLinks(editor, housePath());
	expect(colorsOf(scene)).toEqual(["0,0,0", "0,0,0", "0,0,0"]);
	undo();
	await frame();
	expect(colorsOf(scene)).toEqual(["0,0,1", "0,0,1", "0,0,1"]);

	paint(box.material, new Color3(1, 1, 0));
	// Only the colour has an unsaved edit here. Yellow therefore stays over the file's black,
	// while the file's metallic of 0.25 comes through.
	await change([0, 0, 0], { metallic: 0.25 });
	await reloadSceneLinks(editor, housePath());
	expect(colorsOf(scene)).toEqual(["1,1,0", "1,1,0", "1,1,0"]);
	expect((box.material as PBRMaterial).metallic).toBe(0.25);

	// Another kind of material was put over the file.
	const { id, uniqueId } = JSON.parse(await readFile(assetPath("brick.material"), "utf8"));
	const record = new StandardMaterial("brick", new Scene(new NullEngine())).serialize();
	// With the former ids, the file still means the same material, though it now describes another
	// class.
	await writeAsset("brick.material", { ...record, id, uniqueId });
	await reloadSceneLinks(editor, housePath());
	expect((box.material as PBRMaterial).albedoColor.asArray()).toEqual([1, 1, 0]); // edited here, and not saved yet
	// Reloading the links has left the edited brick alone. Reloading the material's file itself
	// replaces it, unsaved colour included.
	await reloadAsset(editor, assetPath("brick.material"));
	const materials = scene.meshes.filter(({ name }) => name === "own" || name === "brick wall").map(({ material }) => material);
	expect(materials.map((material) => material?.getClassName())).toEqual(["StandardMaterial", "StandardMaterial", "StandardMaterial"]);
	// The box and the two linked walls each get a material of their own, not a shared one.
	expect(new Set(materials).size).toBe(3);
});

test("material graphs follow as well, and their links' copies stay the same objects", async () => {
	const { editor, scene, wear, box } = await openBesideHouses((scene) => {
		const velvet = new NodeMaterial("velvet", scene);
		velvet.setToDefault();
		velvet.build();
		return [velvet];
	});
	// Listed before the box wears it, so these are the materials of the two links.
	const copies = listShown(scene, "materials").filter(({ name }) => name === "velvet");
	const colors = () =>
		listShown(scene, "materials")
			.filter((material) => material instanceof NodeMaterial)
			.map((material) => (material.getInputBlocks()[0]!.value as Color3).asArray().join());
	await wear("velvet");
	const block = (box.material as NodeMaterial).getInputBlocks()[0]!;
	// What is edited is a block within the graph, not the material, and the links must follow that
	// as well.
	registerSimpleUndoRedo({ object: block, property: "value", oldValue: block.value, newValue: new Color3(1, 0, 0), executeRedo: true });
	await frame();
	expect(colors()).toEqual(["1,0,0", "1,0,0", "1,0,0"]);
	const record = box.material!.serialize();
	// The record comes from the material as edited, so the colour is all that differs: red in the
	// scene, green in the file.
	record["blocks"].find(({ name }: PlainRecord) => name === "Color").value = [0, 1, 0];
	await writeAsset("velvet.material", record);
	await reloadAsset(editor, assetPath("velvet.material"));
	expect(colors()).toEqual(["0,1,0", "0,1,0", "0,1,0"]);
	expect(listShown(scene, "materials")).toEqual(expect.arrayContaining(copies));
});

test("copies take neither a moment of an animation nor what the scene's water mirrors", async () => {
	const { scene, box, wear } = await openBesideHouses((scene) => {
		const lake = new WaterMaterial("lake", scene);
		// The swan is saved with the house, so the water of each link mirrors its own linked swan.
		lake.addToRenderList(giveNewIds(MeshBuilder.CreateBox("swan", {}, scene)));
		return [lake];
	});
	await wear("lake");
	const lake = box.material as WaterMaterial;
	const mirrored = () =>
		listShown(scene, "materials")
			.filter((material) => material instanceof WaterMaterial)
			.map((water) => (water.reflectionTexture?.renderList ?? []).map((mesh) => (isLinked(mesh) ? "linked " : "") + mesh.name).join());
	// The scene's own water shall mirror the box alone, so that its list differs from those of the
	// links.
	lake.mirroredMeshes = [];
	lake.addToRenderList(box);
	const tide = new Animation("tide", "waveHeight", 60, Animation.ANIMATIONTYPE_FLOAT);
	tide.setKeys([
		{ frame: 0, value: 5 },
		{ frame: 60, value: 5 },
	]);
	const group = new AnimationGroup("tide", scene);
	group.addTargetedAnimation(tide, lake);
	// The value at rest, set before the preview starts. The 5 that follows stands for a moment of
	// the running animation.
	lake.waveHeight = 1;
	previewAnimations([group]);
	lake.waveHeight = 5;
	// An edit during the preview makes the links' copies follow, which is when the passing 5 could
	// slip in.
	registerSimpleUndoRedo({ object: lake, property: "waveLength", oldValue: lake.waveLength, newValue: 7, executeRedo: true });
	await frame();
	const copies = listShown(scene, "materials").filter(
		(material) => material instanceof WaterMaterial && material !== lake,
	) as WaterMaterial[];
	// They have the edited wave length of 7, but the wave height of 1 from before the preview.
	expect(copies.map(({ waveHeight, waveLength }) => [waveHeight, waveLength])).toEqual([
		[1, 7],
		[1, 7],
	]);
	stopAnimations(scene);
	// Copying the water's values has left the render lists alone: a swan in each link, and the
	// box, whose name is "own", in the scene's water. The order doesn't matter, so the list is
	// sorted.
	expect(mirrored().sort()).toEqual(["linked swan", "linked swan", "own"]);
});

test("an agent that names a linked scene's material gives the scene its own copy, and is refused where there is no file", async () => {
	const { editor, scene, box } = await openBesideHouses();
	const wear = async (name: string) => {
		// An agent passes an id. At the first call only the links have a brick, so this is the id
		// of a linked material.
		const { id } = listShown(scene, "materials").find((material) => material.name === name)!;
		return meshesHandlers.set_mesh_material(scene, { nodeId: box.id, materialId: id }, { editor: editor as Editor });
	};
	await wear("brick");
	const brick = box.material!;
	expect([brick.name, isLinked(brick)]).toEqual(["brick", false]);
	await wear("brick");
	// The second call finds the copy that the first has made, and adds no other.
	expect(listOwn(scene, "materials").filter(({ name }) => name === "brick")).toEqual([brick]);
	// "plaster" is the one house material without a file, so there is nothing to make an own copy
	// from, and the box keeps its brick.
	await expect(wear("plaster")).rejects.toThrow('The material "plaster" belongs to a linked scene');
	expect(box.material).toBe(brick);
});

test("a GUI is only drawn once, even if links contain it, too, and the game has all in the same colours", async () => {
	// Serves only to write the layout. It lives in a scene of its own, so it adds no layer to the
	// one that is tested.
	const sample = AdvancedDynamicTexture.CreateFullscreenUI("menu", true, new Scene(new NullEngine()));
	sample.root.add(new Text("old"));
	const record = { uniqueId: 4711, guiType: "fullscreen", name: "menu", content: sample.serializeContent() };
	// Has to come before the houses are opened, since the house is saved with the menu only if
	// this file exists.
	await writeAsset("menu.gui", record);
	const { editor, scene, links, box, wear } = await openBesideHouses();
	// Gives "shown linked" for a layer that is drawn, and "false linked" for one that is switched
	// off.
	const menus = () => scene.layers.map(({ isEnabled, texture }) => `${isEnabled && "shown"} ${isLinked(texture!) ? "linked" : "own"}`);
	expect(menus()).toEqual(["shown linked", "false linked"]);

	const own = await applyImportedGuiFile(editor, assetPath("menu.gui"));
	createObjects(editor, () => [own!]);
	await frame();
	// The scene's own menu goes before those of the links, which are both switched off.
	expect(menus()).toEqual(["false linked", "false linked", "shown own"]);
	sample.root.add(new Text("new"));
	await writeAsset("menu.gui", { ...record, content: sample.serializeContent() });
	// Counts the scene's own menu and both linked ones, whether they are drawn or not.
	expect((await reloadAsset(editor, assetPath("menu.gui"))).reloaded).toBe(3);
	undo();
	await frame();
	// Without the own menu, the first link's is drawn again.
	expect(menus()).toEqual(["shown linked", "false linked"]);
	links[0]!.dispose();
	// Disposing of a link registers no edit by itself, so the followers are told, and the menu of
	// the remaining link takes over.
	noteOtherEdit();
	await frame();
	expect(menus()).toEqual(["shown linked"]);

	await wear("brick");
	// Replaces the disposed link, so that there are two linked bricks again beside the one on the
	// box.
	await createSceneLink(editor, housePath());
	paint(box.material, new Color3(0, 1, 0));
	await exportGame(editor);
	const game = await openGame();
	// Both links bring the menu, but the game must have it once, with the text that was written to
	// the file last.
	expect(game.layers).toHaveLength(1);
	expect([...(game.layers[0]!.texture as AdvancedDynamicTexture).root.walk()].map(({ name }) => name)).toContain("new");
	expect(colorsOf(game)).toEqual(["0,1,0", "0,1,0", "0,1,0"]);
});

test("links show what the file says again once the scene has no such material itself", async () => {
	const { editor, scene, box, wear } = await openBesideHouses();
	await wear("brick");
	// As an agent paints: no undo takes it back.
	(box.material as PBRMaterial).albedoColor = new Color3(0, 1, 0);
	// The plain assignment above is unknown to the undo history, so the followers have to be told
	// of it.
	noteOtherEdit();
	await frame();
	expect(colorsOf(scene)).toEqual(["0,1,0", "0,1,0", "0,1,0"]);
	// The last registered step is the one that gave the box its brick, so this leaves the scene
	// without one of its own.
	undo();
	createObjects(editor, () => [giveNewIds(MeshBuilder.CreateBox("another", {}, scene))]);
	// Green was never saved, so the links return to the file's red. That can take longer than a
	// frame, hence the polling.
	await vi.waitFor(() => expect(colorsOf(scene)).toEqual(["1,0,0", "1,0,0"]));
});

/** As the play button makes it, or a save. */
async function play(editor: EditorWindow, sceneOnly: boolean): Promise<Scene> {
	Object.assign(editor.state, { projectPath: join(project(), "project.kvleditor"), lastOpenedScenePath: scenePath() });
	editor.layout.preview.loadedScenePath = scenePath();
	// sceneOnly is the one difference between the two kinds of games: false for playing, true for
	// a save.
	expect(await exportProject(editor, { sceneOnly, noDialog: true, noProgress: true })).toBe(true);
	return openGame();
}

/** Each is made after a pull. */
const madeGames = test.each([
	["a game that is played", false],
	["the game of a save", true],
]);

madeGames("%s has the new version of linked scenes and materials, and what was coloured here stays", async (_, sceneOnly) => {
	const { editor, scene, box, wear, save } = await openBesideHouses((scene) => [
		makeBrick(scene),
		Object.assign(makeBrick(scene), { name: "tile" }),
	]);
	const floor = giveNewIds(MeshBuilder.CreateBox("floor", {}, scene));
	// No link contains "slate", so the floor covers a material that only the scene itself has.
	await writeAsset("slate.material", Object.assign(makeBrick(scene), { name: "slate" }).serialize());
	await applyMaterialAssetToObject(editor, floor, assetPath("slate.material"));
	await wear("tile");
	// From here on nothing is unsaved, so the files that change below have no edits to compete
	// with, except for the colour painted last.
	expect(await save()).toBe(true);
	// A second editor changes the house on disk, without the first one hearing of it.
	const other = createSelectingEditor();
	await loadScene(other.editor, project(), housePath());
	other.scene.getMeshByName("brick wall")!.position.x = 7;
	expect(await saveScene(other.editor, project(), housePath())).toBe(true);
	for (const name of ["brick.material", "tile.material", "slate.material"]) {
		await writeAsset(name, { ...JSON.parse(await readFile(assetPath(name), "utf8")), albedoColor: [0, 0, 1] });
	}
	// The only edit made here after the files turned blue, and it isn't saved.
	paint(box.material, new Color3(0, 1, 0));

	const game = await play(editor, sceneOnly);
	expect(game.meshes.filter(({ name }) => name === "brick wall").map(({ position }) => position.x)).toEqual([7, 7]);
	// The bricks of both links take the file's blue. The tiles, two linked and one on the box,
	// stay green because of the edit.
	expect([colorsOf(game), colorsOf(game, "tile")]).toEqual([
		["0,0,1", "0,0,1"],
		["0,1,0", "0,1,0", "0,1,0"],
	]);
	// This looks at the editor's scene, not at the game: making the game has brought the open
	// scene up to date, too.
	expect((floor.material as PBRMaterial).albedoColor.asArray()).toEqual([0, 0, 1]);
});

madeGames("%s has the new version of menus and effects, and reads them once", async (_, sceneOnly) => {
	const { editor, scene } = openWindow();
	const sample = AdvancedDynamicTexture.CreateFullscreenUI("menu", true, new Scene(new NullEngine()));
	const graph = new NodeParticleSystemSet("smoke");
	graph.setToDefault();
	const rate = (blocks: readonly { name: string; value?: unknown }[]) => blocks.find(({ name }) => name === "Rate")!;
	const writeBoth = async () => {
		// Older versions have written less.
		const { width, ...content } = sample.serializeContent();
		await writeAsset("menu.gui", { uniqueId: 4711, guiType: "fullscreen", name: "menu", content });
		await writeAsset("smoke.npss", { ...graph.serialize(), id: "smoke" });
	};
	await mkdir(scenePath(), { recursive: true });
	await writeBoth();
	await applyImportedGuiFile(editor, assetPath("menu.gui"));
	const smoke = await loadImportedParticleSystemFile(scene, MeshBuilder.CreateBox("chimney", {}, scene), assetPath("smoke.npss"));

	sample.root.add(new Text("new"));
	rate(graph.attachedBlocks).value = 7;
	// Both files change after they were loaded, and no reload is called, so making the game has to
	// read them itself.
	await writeBoth();
	const game = await play(editor, sceneOnly);
	expect([...(game.layers[0]!.texture as AdvancedDynamicTexture).root.walk()].map(({ name }) => name)).toContain("new");
	expect(rate(smoke.nodeParticleSystemSet!.attachedBlocks).value).toBe(7);

	const hear = vi.fn();
	onEditedObservable.addOnce(hear);
	await play(editor, sceneOnly);
	// The files are as the first game found them. Making a second one must not count as an edit,
	// which it would if they were read in again.
	expect(hear).not.toHaveBeenCalled();
});
