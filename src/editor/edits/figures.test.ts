/*
 * Checks that a skinned model stays whole and independent when it is pasted, instanced, saved,
 * opened again and played. Before each test a new project gets a generated knight with a skeleton
 * and a helmet, imported from a real file on disk, and an animation group named "Nod" that moves
 * its head. The tests edit that scene through the editor's own commands. They then judge it by
 * what moves, by names and by the links between bones and nodes, often with the same check on the
 * edited, the reopened and the running scene.
 */
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Animation, AnimationGroup, FileReading, type Mesh, MeshBuilder, type Node, type Scene, Vector3 } from "korvale";
import "korvale-loaders";
import { beforeEach, expect, test, vi } from "vitest";
import { makeCharacter } from "../../../tests/support/make-character.ts";
import { openProject, playBoth } from "../../../tests/support/node-game.ts";
import type { SceneEditor } from "../../../tests/support/scene-editor.ts";
import { openScene, project, scenePath, startWithOpenProject, trouble } from "../../../tests/support/scene-folder.ts";
import { getCollisionMeshFor } from "../../kinds/mesh/collision.ts";
import { CollisionMesh } from "../../kinds/mesh/collision-mesh.ts";
import { loadImportedSceneFile } from "../../loader/import.ts";
import { saveScene } from "../../project/save/scene.ts";
import { clearUndoRedo, redo, undo } from "../../tools/undoredo.ts";
import { createInstance } from "./clone.tsx";
import { pasteCopies } from "./paste.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithOpenProject();

let window: SceneEditor;
let knight: Node;

/** A figure with a helmet that hangs on its head, and a nod. */
beforeEach(async () => {
	// The undo stack is shared by the whole module, so steps of an earlier test would otherwise be
	// undone here.
	clearUndoRedo();
	window = openProject();
	const file = join(project(), "assets/knight.glb");
	await writeFile(file, makeCharacter({ hasArmature: true, hasHelmet: true }));
	// The loader's reading goes to the disk through Node, because the model is a file that was
	// written just now.
	FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;
	const { meshes, transformNodes } = (await loadImportedSceneFile(window.scene, file, window.editor))!;
	knight = meshes.find(({ name }) => name === "knight.glb")!;
	const nod = new Animation("nod", "position", 30, Animation.ANIMATIONTYPE_VECTOR3);
	// Between frames 0 and 30 the head moves from z = 0 to z = 30, so the two ends of the
	// animation can't be mistaken for each other.
	nod.setKeys([0, 30].map((frame) => ({ frame, value: new Vector3(0, 0, frame) })));
	new AnimationGroup("Nod", window.scene).addTargetedAnimation(nod, transformNodes.find(({ name }) => name === "Head")!);
});

/** The meshes that an animation group moves. */
function listMoved({ animationGroups, meshes }: Scene, name: string): string[] {
	const group = animationGroups.find((group) => group.name === name)!;
	// Poses the group at its first and last key and notes the upper corner of each mesh's bounding
	// box. Nothing is rendered in between, so the world matrices have to be computed by force.
	// Body moves only through its bones, which is why the box must take the skeleton into account.
	const [before, after] = [0, 30].map((frame) => {
		group.goToFrame(frame);
		return meshes.map((mesh) => {
			mesh.computeWorldMatrix(true);
			return mesh.refreshBoundingInfo({ applySkeleton: true }).getBoundingInfo().boundingBox.maximumWorld.toString();
		});
	});
	return meshes
		.filter((_, index) => before![index] !== after![index])
		.map(({ name }) => name)
		.sort();
}

/**
 * Each group must move its own figure and leave the other alone: a copy that shared the skeleton
 * or the targets would show up in the wrong list.
 */
function expectOwnMovement(scene: Scene) {
	expect(listMoved(scene, "Nod")).toEqual(["Body", "Helmet"]);
	expect(listMoved(scene, "Nod (Clone)")).toEqual(["Body (Clone)", "Helmet (Instanced Mesh)"]);
}

test("a pasted figure moves by itself, with what it wears: after undo and redo, when opened again, and in the game", async () => {
	const { scene, editor } = window;
	pasteCopies(editor, [knight], null, false);
	expectOwnMovement(scene);
	undo();
	// One undo has to take away the copied skeleton and group along with the meshes, which leaves
	// the original's one of each.
	expect([scene.skeletons, scene.animationGroups].map(({ length }) => length)).toEqual([1, 1]);
	redo();
	expectOwnMovement(scene);
	await playBoth(window, {}, expectOwnMovement);
	// A crowd's file would be too long to read, if it had the keys for each copy.
	const { animationGroups } = JSON.parse(await readFile(join(project(), "public/scene/main.korvale"), "utf8"));
	// The copy's animation is saved with the number 0 in place of a list of keys; the check after
	// reopening shows that it still moves.
	expect(animationGroups[1].targetedAnimations[0].animation.keys).toBe(0);
	const reopened = await openScene();
	expect(trouble(reopened.lines)).toEqual([]);
	expectOwnMovement(reopened.scene);
});

test("a pasted figure has coarser shapes and a collision shape of its own", async () => {
	const { scene, editor } = window;
	const body = knight.getDescendants().find(({ name }) => name === "Body") as Mesh;
	await new CollisionMesh("collider", scene, body).setType("cube", body);
	const far = MeshBuilder.CreateBox("far", {}, scene);
	// The coarser mesh is a sibling of Body, not its child, so the copy's level must end up beside
	// the copy and not beside the original.
	far.parent = body.parent;
	body.addLODLevel(100, far);
	pasteCopies(editor, [knight], null, false);
	const copy = scene.meshes.find(({ name }) => name === "Body (Clone)") as Mesh;
	const [level] = copy.getLODLevels();
	expect([level!.mesh!.parent, getCollisionMeshFor(copy)?.type]).toEqual([copy.parent, "cube"]);
	// Equal numbers of children show that the coarser mesh was copied once, not a second time as a
	// level of detail.
	expect(copy.parent!.getChildren()).toHaveLength(body.parent!.getChildren().length);
});

test("an instance of a model's root is one of all that can be seen of the model, in one step", () => {
	const { scene, editor } = window;
	// Leaves out meshes without vertices, such as the model's root, which would be in the list
	// without being visible.
	const listSeen = () => scene.meshes.flatMap((mesh) => (mesh.getTotalVertices() > 0 ? mesh.name : [])).sort();
	createInstance(editor, knight as Mesh);
	expect(listSeen()).toEqual(["Body", "Body (Clone)", "Helmet", "Helmet (Instanced Mesh)"]);
	// A single undo must remove the copies of both Body and Helmet.
	undo();
	expect(listSeen()).toEqual(["Body", "Helmet"]);
});

const getHeadJoint = ({ skeletons }: Scene) => skeletons[0]!.bones.find(({ name }) => name === "Head")!.getTransformNode()?.name;

test("a mesh that is a joint still moves the skin when the scene is opened again, and in the game", async () => {
	const { scene } = window;
	const head = scene.skeletons[0]!.bones.find(({ name }) => name === "Head")!;
	// From here on the bone follows the helmet's mesh instead of the transform node it was
	// imported with, so saving has to keep a link to a mesh.
	head.linkTransformNode(scene.getMeshByName("Helmet"));
	await playBoth(window, {}, (game) => expect(getHeadJoint(game)).toBe("Helmet"));
	expect(getHeadJoint((await openScene()).scene)).toBe("Helmet");
});

test("a joint whose file was missing for a while moves the skin again", async () => {
	const { scene, editor } = window;
	// The order matters: the scene is saved whole, loses the file of the joint's node, is opened
	// and saved without it, and only then gets the same bytes back. The link between bone and node
	// must outlast the save made while the node was absent.
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const file = join(scenePath(), `nodes/${scene.getTransformNodeByName("Head")!.id}.json`);
	const content = await readFile(file);
	await rm(file);
	expect(await (await openScene()).save()).toBe(true);
	await writeFile(file, content);
	expect(getHeadJoint((await openScene()).scene)).toBe("Head");
});
