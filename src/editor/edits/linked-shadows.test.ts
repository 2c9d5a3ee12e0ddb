/*
 * Checks which meshes stand in the shadow lists of lights when one scene shows another through a
 * link. `openHouse` builds and saves the scene to be linked in a window of its own, and the tests
 * link its file into a second window. From there the lists are followed through saving, opening,
 * exporting, reloading the link and undo. Both windows share one undo history, so it is cleared
 * before each test.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { DirectionalLight, type Light, type Mesh, MeshBuilder, type PlainRecord, type Scene, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { compare, openScene, project, readFolder, scenePath, startWithOpenProject, trouble } from "../../../tests/support/scene-folder.ts";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { ExportedGeometries } from "../../project/export/geometries.ts";
import { createSceneRecord } from "../../project/export/scene-record.ts";
import { createSceneLink } from "../../project/load/scene-link.ts";
import { reloadSceneLinks } from "../../project/reload/scene-links.ts";
import { saveScene } from "../../project/save/scene.ts";
import { getOwnShadowLists } from "../../tools/light/casters.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { clearUndoRedo, undo } from "../../tools/undoredo.ts";
import { castsShadows, hasShadows, setCastsShadows } from "./cast-shadows.ts";
import { runEdit } from "./edit.ts";
import { createShadows, LightShadows } from "./light-shadows.ts";
import { removeObjects } from "./remove.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithOpenProject();
beforeEach(clearUndoRedo);

/** As the menu does it. */
function addBox(name: string, scene: Scene): Mesh {
	// A box made before any light has shadows enters no list here. `createShadows` picks it up
	// later, as the sun does with "box" below.
	const box = giveNewIds(MeshBuilder.CreateBox(name, {}, scene));
	for (const casters of getOwnShadowLists(scene)) {
		casters.push(box);
	}
	return box;
}

const addSun = (name: string, scene: Scene) => giveNewIds(new DirectionalLight(name, new Vector3(0, -1, 0), scene));
/**
 * Sorted, because only membership matters here. A light without shadows makes this throw.
 */
const listCasters = (light: Light | null) =>
	light!
		.getShadowGenerator()!
		.getShadowMap()!
		.renderList!.map(({ name }) => name)
		.sort();
const findSun = ({ lights }: Scene) => lights.find(({ name }) => name === "sun")!;

/** Another window, with a scene whose sky throws no shadows. */
async function openHouse() {
	const { editor, scene } = createSelectingEditor();
	const path = join(project(), "assets/house.scene");
	await mkdir(path);
	const sky = addBox("sky", scene);
	addBox("wall", scene);
	createShadows(addSun("lantern", scene), false);
	// Has to follow `createShadows`: before that, the lantern has no list from which the sky could
	// be taken.
	setCastsShadows(sky, false);
	const save = () => saveScene(editor, project(), path);
	expect(await save()).toBe(true);
	return { path, scene, save };
}

test("what a link shows throws shadows in the light of the scene's own lamps, but for what throws none at home", async () => {
	const house = await openHouse();
	const { editor, scene, lines } = createSelectingEditor();
	const sun = addSun("sun", scene);
	const box = addBox("box", scene);
	createShadows(sun, false);
	const link = (await createSceneLink(editor, house.path))!;
	// "sky" is missing because it stands in no list of its own scene, though the sun's list was
	// never told so directly.
	expect(listCasters(sun)).toEqual(["box", "wall"]);
	expect(await saveScene(editor, project(), scenePath())).toBe(true);

	// As former versions wrote it: with numbers that linked meshes had then.
	const folder = join(scenePath(), "shadowGenerators");
	const [name] = await readdir(folder);
	const record: PlainRecord = JSON.parse(await readFile(join(folder, name!), "utf8"));
	// Linked meshes stay out of the file, so "wall" has to be found anew whenever the scene is
	// opened.
	expect(record["renderList"]).toEqual([box.id]);
	await writeFile(join(folder, name!), JSON.stringify({ ...record, renderList: ["gone", box.id] }, null, "\t"));
	const saved = await readFolder();

	const again = await openScene();
	expect(listCasters(findSun(again.scene))).toEqual(["box", "wall"]);
	const game = await createSceneRecord(again.scene, project(), new ExportedGeometries(""));
	// The sun exports two casters, "box" and "wall", the linked lantern one, "wall".
	expect(game["shadowGenerators"].map(({ renderList }: PlainRecord) => renderList.length).sort()).toEqual([1, 2]);
	expect(listCasters(again.scene.lights.find(({ name }) => name === "lantern")!)).toEqual(["wall"]);
	expect(await again.save()).toBe(true);
	expect(compare(saved, await readFolder()).filter((name) => !name.startsWith("shadowGenerators"))).toEqual([]);
	// An id that no mesh has survives opening and saving, and "wall" still isn't written.
	expect(JSON.parse(await readFile(join(folder, name!), "utf8")).renderList).toEqual(["gone", box.id]);

	// The house is saved with a new roof, while the sun has no shadows, then while there is no sun.
	const shadows = new LightShadows(sun);
	// Kept so that undo gives the sun the same generator again, with the list it had before the
	// roof was added.
	const { generator } = shadows;
	const turnOff = { redo: () => void (shadows.generator = null), undo: () => void (shadows.generator = generator) };
	// Functions, so that the sun is removed only after the first round has been undone.
	for (const [index, edit] of [() => runEdit({ objects: [sun], ...turnOff }), () => removeObjects(editor, [sun])].entries()) {
		edit();
		// This also enters the lantern's list, which is why the roof throws shadows through the
		// link.
		addBox(`roof ${index}`, house.scene);
		await house.save();
		await reloadSceneLinks(editor, house.path);
		undo();
		// In round 0 "roof 1" doesn't exist yet. In round 1 the condition yields `false`, which
		// equals no name, so all four are expected.
		expect(listCasters(sun)).toEqual(["box", "roof 0", "roof 1", "wall"].filter((name) => name !== (index === 0 && "roof 1")));
	}
	removeObjects(editor, [link]);
	expect(listCasters(sun)).toEqual(["box"]);
	undo();
	expect(listCasters(sun)).toEqual(["box", "roof 0", "roof 1", "wall"]);
	expect(trouble(lines)).toEqual([]);
});

test("only the scene's own lamps count for what throws shadows", async () => {
	const house = await openHouse();
	const { editor, scene } = createSelectingEditor();
	await createSceneLink(editor, house.path);
	const box = addBox("box", scene);
	// The lantern came with the link and has shadows, but doesn't count for a box of this scene.
	expect(hasShadows(box)).toBe(false);
	createShadows(addSun("sun", scene), false);
	expect([hasShadows(box), castsShadows(box)]).toEqual([true, true]);
	setCastsShadows(box, false);
	// Taking out the box leaves the linked wall alone.
	expect(listCasters(findSun(scene))).toEqual(["wall"]);
});
