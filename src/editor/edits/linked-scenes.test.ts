/*
 * Exercises scenes that are shown inside others through links, while these are reloaded, removed,
 * brought back by undo, saved, reopened and exported as a game. Most tests edit the linked scene,
 * a house with one door, in a window of its own, so a change there reaches the other window only
 * through a save and a new reading of the files. As several links can show the same house, the
 * checks are mostly about identity: which copy's door an id, a path or a reference means.
 */
import { cp, mkdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
	type AbstractMesh,
	Animation,
	AnimationGroup,
	DirectionalLight,
	FreeCamera,
	MeshBuilder,
	type PlainRecord,
	type Scene,
	ShadowGenerator,
	TransformNode,
	Vector3,
} from "korvale";
import { type Cinematic, parseCinematic } from "korvale-editor-tools";
import { WaterMaterial } from "korvale-materials";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { editField, listShownFields } from "../../../tests/support/fields.ts";
import { shell } from "../../../tests/support/file-shell.ts";
import { attachScript, exportGame, openGame } from "../../../tests/support/node-game.ts";
import {
	compare,
	openScene,
	project,
	readFolder,
	scenePath,
	startWithOpenProject,
	trouble,
	writeFolder,
} from "../../../tests/support/scene-folder.ts";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { listLinks, type SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { ExportedGeometries } from "../../project/export/geometries.ts";
import { createSceneRecord } from "../../project/export/scene-record.ts";
import { loadScene } from "../../project/load/scene.ts";
import { createSceneLink } from "../../project/load/scene-link.ts";
import { completeLinks, reloadSceneLinks, showReturnedScenes } from "../../project/reload/scene-links.ts";
import { saveScene } from "../../project/save/scene.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { lightScattering } from "../../tools/rendering/edited-effects.ts";
import { getFullName } from "../../tools/scene/contents.ts";
import { findByPath, getObjectPath } from "../../tools/scene/object-path.ts";
import { clearUndoRedo, undo } from "../../tools/undoredo.ts";
import { findMissing, readCinematic, serializeCinematic } from "../layout/cinematic/document.ts";
import { makePropertyRows } from "../layout/inspector/script/property-rows.tsx";
import { removeObjects } from "./remove.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithOpenProject();
// `undo` takes no editor, so its steps aren't tied to a window. Without this, a test could undo a
// step of the one before.
beforeEach(clearUndoRedo);

/** Another window, in which a linked scene is edited. */
async function openHouse() {
	const { editor, scene } = createSelectingEditor();
	const path = join(project(), "assets/house.scene");
	// A scene is a folder, which is made here before the first save into it.
	await mkdir(path);
	const save = () => saveScene(editor, project(), path);
	const door = giveNewIds(MeshBuilder.CreateBox("door", {}, scene));
	expect(await save()).toBe(true);
	return { path, scene, door, save };
}

/**
 * Searches the content of this one link, since the scene around it has a door of that name for
 * each copy.
 */
const findDoor = ({ content }: SceneLinkNode) => content!.meshes.find(({ name }) => name === "door")!;

/**
 * Meshes and transform nodes are checked together, so none of one kind may share an id with one of
 * the other. Geometries are compared only with each other.
 */
function expectNoTwins({ meshes, transformNodes, geometries }: Scene) {
	const objects = [...meshes, ...transformNodes];
	expect(new Set(objects.map(({ id }) => id)).size).toBe(objects.length);
	expect(new Set(objects.map(({ uniqueId }) => uniqueId)).size).toBe(objects.length);
	expect(new Set(geometries.map(({ id }) => id)).size).toBe(geometries.length);
}

test("each copy of a scene keeps its identities, while others are removed, read again and linked anew", async () => {
	const house = await openHouse();
	const { editor, scene, lines } = createSelectingEditor();
	const addLink = async () => (await createSceneLink(editor, house.path))!;
	const [first, second] = [await addLink(), await addLink()];
	const describe = (link: SceneLinkNode) => [findDoor(link).id, findDoor(link).uniqueId];
	const before = [first, second].map(describe);

	// The first copy is away while the house gets a window, is read again and is linked a third
	// time. The undo below brings it back among copies that are newer than itself.
	removeObjects(editor, [first]);
	giveNewIds(MeshBuilder.CreateBox("window", {}, house.scene));
	expect(await house.save()).toBe(true);
	await reloadSceneLinks(editor, house.path);
	const third = await addLink();
	undo();
	expect([first, second].map(describe)).toEqual(before);
	expectNoTwins(scene);

	// The path of a linked object is the id of its link, a slash, and the id that the object has
	// in its own scene. The last part is the same for all three doors, so only the link's id tells
	// them apart.
	for (const link of [first, second, third]) {
		const path = `${link.id}/${house.door.id}`;
		expect(getObjectPath(findDoor(link))).toBe(path);
		expect(findByPath(scene.meshes, path)).toBe(findDoor(link));
	}
	expect(trouble(lines)).toEqual([]);
});

test("a removed link comes back at once, and then shows what was saved meanwhile: no save or game goes out before", async () => {
	const house = await openHouse();
	const { editor, scene, lines } = createSelectingEditor();
	const link = (await createSceneLink(editor, house.path))!;
	const main = join(project(), "assets/main.scene");
	const street = giveNewIds(new TransformNode("street", scene));
	// The link is removed along with its parent here, and by itself further below.
	link.parent = street;
	removeObjects(editor, [street]);
	house.door.position.y = 7;
	expect(await house.save()).toBe(true);
	// The link isn't in the scene now, so this reload must not bring any meshes into it.
	await reloadSceneLinks(editor, house.path);
	expect(scene.meshes).toEqual([]);

	undo();
	// The door is there right after the undo, with nothing awaited in between. Its height isn't
	// checked yet, as the new files may still have to be read.
	expect(scene.meshes).toEqual([findDoor(link)]);
	// Nothing in the test waits for that reading, so the save itself has to: only then is the door
	// at 7 afterwards.
	expect(await saveScene(editor, project(), main)).toBe(true);
	expect(scene.meshes.map(({ position }) => position.y)).toEqual([7]);

	// Removed while it is read.
	house.door.position.y = 8;
	await house.save();
	// This isn't awaited yet, so that the removal falls into the time of the reading.
	const reading = reloadSceneLinks(editor, house.path);
	removeObjects(editor, [link]);
	await reading;
	expect(scene.meshes).toEqual([]);
	undo();
	// No save follows this time, so the test waits for the returned link itself before it looks
	// for the height of 8.
	await completeLinks(editor);
	expect(scene.meshes.map(({ position }) => position.y)).toEqual([8]);
	expect(trouble(lines)).toEqual([]);
});

test("a linked scene that was in the trash when its street was opened shows once it is back", async () => {
	const house = await openHouse();
	const { editor } = createSelectingEditor();
	await createSceneLink(editor, house.path);
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const inTrash = `${project()}-trash`;
	// The folder lies beside the project, not in it, so it needs its own removal in case the test
	// fails before it is moved back.
	onTestFinished(() => rm(inTrash, { recursive: true, force: true }));
	await rename(house.path, inTrash);
	// As git leaves it.
	await mkdir(join(house.path, "meshes"), { recursive: true });
	const street = await openScene();
	// Only an empty `meshes` folder is at the path so far. That the folder exists must not be
	// taken for the return of the scene.
	await showReturnedScenes(street.editor);
	expect(street.scene.meshes).toEqual([]);
	// The leftover has to go first: a folder can't be renamed to the path of one that isn't empty.
	await rm(house.path, { recursive: true });
	await rename(inTrash, house.path);
	await showReturnedScenes(street.editor);
	expect(street.scene.meshes.map(({ name }) => name)).toEqual(["door"]);
});

test("a street that is removed while it is read anew comes back with all its houses", async () => {
	const house = await openHouse();
	const streetPath = join(project(), "assets/street.scene");
	await mkdir(streetPath);
	const street = createSelectingEditor();
	await createSceneLink(street.editor, house.path);
	await createSceneLink(street.editor, house.path);
	expect(await saveScene(street.editor, project(), streetPath)).toBe(true);
	const { editor, scene } = createSelectingEditor();
	const link = (await createSceneLink(editor, streetPath))!;

	// The houses are read one after the other: the street is gone for the first, and back for the second.
	const steps = [() => removeObjects(editor, [link]), undo];
	// Each claim of a path in the house runs the next step: the first removes the street, the
	// second undoes that. Any later claim finds the list empty and changes nothing.
	shell.beforeChange = (operation, path) => {
		if (operation === "files.claim" && path.startsWith(house.path)) {
			steps.shift()?.();
		}
	};
	await reloadSceneLinks(editor, streetPath);
	await completeLinks(editor);
	// No steps left means that both the removal and the undo took place during the reading.
	// Otherwise two doors could also come from a reload that nothing disturbed.
	expect([steps.length, scene.meshes.map(({ name }) => name)]).toEqual([0, ["door", "door"]]);
});

test("light rays, water and scripts go on meaning the second of two linked doors, after reopening, a save of its scene and in the game", async () => {
	const house = await openHouse();
	const { editor, scene, lines } = createSelectingEditor();
	const links = [await createSceneLink(editor, house.path), await createSceneLink(editor, house.path)];
	// Everything below refers to the second door. A lookup by name, or by the door's id in the
	// house alone, could just as well end at the first.
	const [, door] = links.map((link) => findDoor(link!));
	const [pond, tree] = ["pond", "tree"].map((name) => giveNewIds(MeshBuilder.CreateGround(name, {}, scene)));
	const water = giveNewIds(new WaterMaterial("water", scene));
	pond!.material = water;
	for (const mesh of [door!, tree!]) {
		water.addToRenderList(mesh);
	}
	const script = { key: "open.ts", enabled: true, values: {} };
	pond!.metadata = { scripts: [script] };
	const slots = makePropertyRows(script, [{ propertyKey: "door", configuration: { type: "entity", entityType: "node" } }]);
	// The door is chosen through the script's field rather than written into `values`, so the test
	// also covers how the field stores a node.
	editField(listShownFields(slots as never, script, editor)[0]!, door, editor);
	const rays = lightScattering.slotOf(giveNewIds(new FreeCamera("view", Vector3.Zero(), scene)));
	rays.effect = rays.make();
	rays.effect.mesh = door!;
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	// This is the reference for the saves that follow, which must write the same files again.
	const saved = await readFolder();

	const again = await openScene();
	// Looks up every object anew at each call, since it runs once after the reopening and once
	// more after the house was read again.
	const expectDoor = async () => {
		const { meshes, cameras } = again.scene;
		const door = findDoor(listLinks(again.scene).find(({ id }) => id === links[1]!.id)!);
		const water = meshes.find(({ name }) => name === "pond")!.material as WaterMaterial;
		// The names are sorted because the order of the list doesn't matter here. The next check
		// tells which of the two doors is meant, which a name can't.
		expect(water.reflectionTexture!.renderList!.map(({ name }) => name).sort()).toEqual(["door", "tree"]);
		expect(water.reflectionTexture!.renderList).toContain(door);
		expect(lightScattering.slotOf(cameras.find(({ name }) => name === "view")!).effect!.mesh).toBe(door);
		expect(await again.save()).toBe(true);
		expect(compare(saved, await readFolder())).toEqual([]);

		// In the record for the game, the water, the script and the light rays all hold the id
		// that the door has in this window, unlike the saved files, which hold its path.
		const record = await createSceneRecord(again.scene, project(), new ExportedGeometries(""));
		const find = (list: PlainRecord[], name: string) => list.find((one) => one.name === name)!;
		expect(find(record.materials, "water").mirroredMeshes).toContain(door.id);
		expect(find(record.meshes, "pond").metadata.scripts[0].values.door.value).toBe(door.id);
		expect(record.metadata.rendering.map((entry: PlainRecord) => entry.vlsPostProcess?.meshId)).toContain(door.id);
	};
	await expectDoor();
	expect(await house.save()).toBe(true);
	await reloadSceneLinks(again.editor, house.path);
	await expectDoor();

	// Older files know them by the ids that they had in the window.
	const path = getObjectPath(door!);
	const older = Object.fromEntries(Object.entries(saved).map(([name, text]) => [name, text.replaceAll(path, door!.id)]));
	// Makes sure that the replacement changed something. If no file had contained the path, the
	// rest would pass without testing older files at all.
	expect(compare(saved, older)).toHaveLength(2);
	await writeFolder(older);
	const reopened = await openScene();
	expect(await reopened.save()).toBe(true);
	// Opening and saving doesn't turn the older ids into paths: the files stay as they were.
	expect(compare(older, await readFolder())).toEqual([]);
	expect(trouble([...lines, ...again.lines, ...reopened.lines])).toEqual([]);
});

test("a scene that was never opened shows the same objects at each load, and at its first opening", async () => {
	const path = join(project(), "assets/new.scene");
	await mkdir(path);
	// The folder holds nothing else, so the objects aren't read from files but made at each load,
	// and still have to get the same ids each time.
	await writeFile(join(path, "config.json"), JSON.stringify({ newScene: true }));
	const listObjects = ({ meshes, lights }: Pick<Scene, "meshes" | "lights">) =>
		[...meshes, ...lights.filter(({ name }) => name === "sun")].map(({ name, id, uniqueId }) => `${name} ${id} ${uniqueId}`).sort();
	const { editor, scene } = createSelectingEditor();
	// The showing scene has a light with shadows of its own, which the save and the reopening at
	// the end must leave unchanged.
	new ShadowGenerator(256, giveNewIds(new DirectionalLight("moon", new Vector3(0, -1, 0), scene)));
	const link = (await createSceneLink(editor, path))!;
	const first = listObjects(link.content!);
	// With a known number of objects, the comparison below can't pass by comparing empty lists.
	expect(first).toHaveLength(3);
	await reloadSceneLinks(editor, path);
	const other = createSelectingEditor();
	const again = (await createSceneLink(other.editor, path))!;
	const opened = createSelectingEditor();
	await loadScene(opened.editor, project(), path);
	// The three lists come from a link that was reloaded, a link in another window, and the scene
	// opened by itself.
	expect([link.content!, again.content!, opened.scene].map(listObjects)).toEqual([first, first, first]);

	// The scene that shows it stays as it is, too.
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const saved = await readFolder();
	expect(await (await openScene()).save()).toBe(true);
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("a cinematic moves the door that was chosen, where the scene and its links have groups of one name, also in the game", async () => {
	const house = await openHouse();
	const addOpening = (mesh: AbstractMesh) => {
		const group = giveNewIds(new AnimationGroup("Open", mesh.getScene()));
		const rise = new Animation("rise", "position.y", 30, Animation.ANIMATIONTYPE_FLOAT);
		// Value 0 is at frame 0 and value 1 at frame 30, so at 30 frames per second the mesh rises
		// by one unit within a second.
		rise.setKeys([0, 1].map((value) => ({ frame: 30 * value, value })));
		group.addTargetedAnimation(rise, mesh);
		return group;
	};
	addOpening(house.door);
	await house.save();
	const { editor, scene } = createSelectingEditor();
	const links = [(await createSceneLink(editor, house.path))!, (await createSceneLink(editor, house.path))!] as const;
	links[0].name = "west";
	links[1].name = "east";
	addOpening(giveNewIds(MeshBuilder.CreateBox("gate", {}, scene)));

	const context = { getSound: () => null, tell() {} };
	// Describes each track by the mesh that its group moves and the id of that mesh's parent. For
	// a door this is its link, while the gate has no parent, hence `gate undefined`.
	const listMoved = ({ tracks }: Cinematic) =>
		tracks.map(({ animationGroup }) => {
			const { parent, name } = animationGroup!.targetedAnimations[0]!.target as AbstractMesh;
			return `${name} ${parent?.id}`;
		});
	const track = { animationGroup: "Open", animationGroups: [] };
	const document = readCinematic({ tracks: [track, track] }, scene, context);
	// Three groups are called `Open` by now: one in each link and one of the scene itself. A bare
	// name means the scene's own.
	expect(listMoved(document.cinematic)).toEqual(["gate undefined", "gate undefined"]);
	document.cinematic.tracks[1]!.animationGroup = links[1].content!.animationGroups[0]!;
	const chosen = ["gate undefined", `door ${links[1].id}`];
	// The way through JSON leaves only plain data, so the tracks have to be found again from what
	// was written, not from objects still at hand.
	const record = JSON.parse(JSON.stringify(serializeCinematic(document)));
	expect(listMoved(readCinematic(record, scene, context).cinematic)).toEqual(chosen);

	await reloadSceneLinks(editor, house.path);
	// After the reload, the second track must still mean the door of the second link, neither that
	// of the first nor the gate.
	expect(findMissing(document, scene, context)).toBe(true);
	expect(listMoved(document.cinematic)).toEqual(chosen);

	await exportGame(editor);
	expect(listMoved(parseCinematic(record, await openGame()))).toEqual(chosen);

	// The cinematic also runs where its scene is linked itself, and finds that door by another path.
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const town = createSelectingEditor();
	const street = (await createSceneLink(town.editor, scenePath()))!;
	// The full name lists the links on the way to a group from the outside in: `main.scene/west`
	// is the link `west` within the link `main.scene`.
	expect(new Set(street.getScene().animationGroups.map(getFullName))).toEqual(
		new Set(["Open (main.scene)", "Open (main.scene/west)", "Open (main.scene/east)"]),
	);
	const townPath = join(project(), "assets/town.scene");
	await exportGame(town.editor, townPath);
	// The same record is read as before. The gate now has the link to the street as its parent,
	// where it had none in its own scene.
	expect(listMoved(parseCinematic(record, await openGame(townPath)))).toEqual([`gate ${street.id}`, `door ${links[1].id}`]);
});

test("a cinematic goes on moving the door that was chosen when the house is linked once more, and one of the house moves the door of its own copy", async () => {
	const house = await openHouse();
	// The film knows the door by its id in the house, which says nothing about the copy that is
	// meant.
	const film = { node: house.door.id, propertyPath: "position", keyFrameAnimations: [] };
	const filmPath = "assets/open.cinematic";
	await writeFile(
		join(project(), filmPath),
		JSON.stringify({ name: "Open", framesPerSecond: 60, outputFramesPerSecond: 60, tracks: [film] }),
	);
	await attachScript(house.door, "bell.ts", { film: { type: "asset", value: filmPath } });
	await house.save();

	const { editor } = createSelectingEditor();
	// The ids are set by hand because the test depends on the order of the links' files.
	const addLink = async (name: string, id: string) => Object.assign((await createSceneLink(editor, house.path))!, { name, id });
	const west = await addLink("west", "link-2");
	const context = { getSound: () => null, tell() {} };
	const nameDoor = ({ tracks }: Cinematic) => tracks.map(({ node }) => (node as unknown as AbstractMesh).parent?.name);
	const document = readCinematic({ tracks: [] }, west.getScene(), context);
	const opening = { type: "set-enabled", value: true, node: findDoor(west) } as const;
	// The door of the west link is referred to in two ways, as the node of a track and within the
	// data of an event. Both have to survive the way through the record.
	document.cinematic.tracks.push({ ...film, node: findDoor(west) }, { keyFrameEvents: [{ type: "event", frame: 0, data: opening }] });
	const record = JSON.parse(JSON.stringify(serializeCinematic(document)));
	// Its file comes before that of the first.
	await addLink("east", "link-1");
	expect(await saveScene(editor, project(), scenePath())).toBe(true);

	const again = await openScene();
	// Gives the name of the link above each of the two doors, so a reference that ended in the
	// other copy would show as `east`.
	const look = (cinematic: Cinematic) => {
		const { data } = cinematic.tracks[1]!.keyFrameEvents![0]!;
		return [cinematic.tracks[0]!.node, data?.type === "set-enabled" && data.node].map(
			(door) => (door as unknown as AbstractMesh).parent?.name,
		);
	};
	// The east link is now there as well, with a door of the same id in the house, but both
	// references must stay with the west one.
	expect(look(readCinematic(record, again.scene, context).cinematic)).toEqual(["west", "west"]);
	await exportGame(again.editor);
	// The test puts the cinematic's file into the game's folder itself, so that the scripts can
	// load their `film` there.
	await cp(join(project(), filmPath), join(project(), "public/scene", filmPath));
	const rung: string[] = [];
	// The script is attached to the door in the house, so the game runs it once for each copy. On
	// start, it notes the link of its own door, followed by the link of the door that its film
	// moves.
	class Bell {
		film!: Cinematic;
		constructor(readonly door: AbstractMesh) {}
		onStart() {
			rung.push(`${this.door.parent!.name} ${nameDoor(this.film)}`);
		}
	}
	const game = await openGame(scenePath(), { "bell.ts": { default: Bell } });
	expect(look(parseCinematic(record, game))).toEqual(["west", "west"]);
	// Equal names in each pair mean that every film moves the door beside its own bell, although
	// both come from one file with one id. Sorting makes the order in which the scripts start
	// irrelevant.
	expect(rung.sort()).toEqual(["east east", "west west"]);
});
