import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { MeshBuilder, type Scene } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { project, startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import type { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { createSceneLink } from "../../project/load/scene-link.ts";
import { completeLinks, reloadSceneLinks } from "../../project/reload/scene-links.ts";
import { saveScene } from "../../project/save/scene.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { findByPath, getObjectPath } from "../../tools/scene/object-path.ts";
import { clearUndoRedo, undo } from "../../tools/undoredo.ts";
import { removeObjects } from "./remove.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();
beforeEach(() => {
	clearUndoRedo();
	projectConfiguration.path = join(project(), "project.kvleditor");
	return () => {
		projectConfiguration.path = null;
	};
});

/** Another window, in which a linked scene is edited. */
async function openHouse() {
	const { editor, scene } = createSelectingEditor();
	const path = join(project(), "assets/house.scene");
	await mkdir(path);
	const save = () => saveScene(editor, project(), path);
	const door = giveNewIds(MeshBuilder.CreateBox("door", {}, scene));
	expect(await save()).toBe(true);
	return { path, scene, door, save };
}

const findDoor = ({ content }: SceneLinkNode) => content!.meshes.find(({ name }) => name === "door")!;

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

	removeObjects(editor, [first]);
	giveNewIds(MeshBuilder.CreateBox("window", {}, house.scene));
	expect(await house.save()).toBe(true);
	await reloadSceneLinks(editor, house.path);
	const third = await addLink();
	undo();
	expect([first, second].map(describe)).toEqual(before);
	expectNoTwins(scene);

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
	removeObjects(editor, [link]);
	house.door.position.y = 7;
	expect(await house.save()).toBe(true);
	await reloadSceneLinks(editor, house.path);
	expect(scene.meshes).toEqual([]);

	undo();
	expect(scene.meshes).toEqual([findDoor(link)]);
	expect(await saveScene(editor, project(), main)).toBe(true);
	expect(scene.meshes.map(({ position }) => position.y)).toEqual([7]);

	// Removed while it is read.
	house.door.position.y = 8;
	await house.save();
	const reading = reloadSceneLinks(editor, house.path);
	removeObjects(editor, [link]);
	await reading;
	expect(scene.meshes).toEqual([]);
	undo();
	await completeLinks(editor);
	expect(scene.meshes.map(({ position }) => position.y)).toEqual([8]);
	expect(trouble(lines)).toEqual([]);
});
