/*
 * Runs edits against the scene of a test editor and checks what they leave behind, what undo
 * restores and what redo brings again. A typical test builds objects directly, which adds no step,
 * selects some, calls an edit and then walks through the history. That history belongs to a module
 * and not to the editor, so it is emptied before each test. What the user is told is read from
 * spies on `toast`, and weak references show whether removed objects have left memory.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import {
	Animation,
	AnimationGroup,
	Bone,
	DirectionalLight,
	type InstancedMesh,
	Mesh,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	type Node,
	NullEngine,
	ParticleSystem,
	PointLight,
	Quaternion,
	Scene,
	ShadowGenerator,
	Skeleton,
	StandardMaterial,
	Texture,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSelectingEditor, type SelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { CollisionMesh } from "../../kinds/mesh/collision-mesh.ts";
import { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { giveToGame } from "../../tools/activity.ts";
import { setNodeLocked } from "../../tools/node/metadata.ts";
import { clearUndoRedo, redo, setUndoRedoEnabled, stack, undo } from "../../tools/undoredo.ts";
import { toast } from "../../ui/toaster.tsx";
import { NodeClipboard } from "../layout/graph/clipboard.ts";
import { createAggregate } from "./body.ts";
import { cloneObjects, createInstance } from "./clone.tsx";
import { createObjects } from "./create-objects.ts";
import { mergeMeshes } from "./merge-meshes.ts";
import { pasteCopies, pasteCutNodes } from "./paste.ts";
import { pasteTransform } from "./paste-transform.ts";
import { removeNodes } from "./remove.ts";
import { renameObject } from "./rename.ts";
import { setNewParentForGraphSelectedNodes } from "./reparent.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

// The flag only affects contexts that are created after it was set, so `gc` is fetched from a new
// context and not from the globals of this module.
setFlagsFromString("--expose-gc");
const collectGarbage = runInNewContext("gc") as () => void;

let window: SelectingEditor;

beforeEach(() => {
	// Steps of the former test would otherwise still be there, and an `undo` could reach objects
	// of a scene that is no longer in use.
	clearUndoRedo();
	window = createSelectingEditor();
});

/**
 * With size 2, a box reaches one unit from its centre to each side; the bounds expected of merged
 * meshes rest on that.
 */
function createBox(name: string, parent: Node | null = null): Mesh {
	const box = MeshBuilder.CreateBox(name, { size: 2 }, window.scene);
	box.parent = parent;
	return box;
}

const names = (nodes: { name: string }[]) => nodes.map(({ name }) => name);

test("who drops an object on a group that was moved hears once how it keeps its place", () => {
	const [box, still, group] = [createBox("box"), new TransformNode("still", window.scene), new TransformNode("group", window.scene)];
	const tell = vi.spyOn(toast, "info");
	onTestFinished(() => tell.mockRestore());
	group.position.x = 5;
	window.select(box);
	const drop = (parent: Node, keepsPlace = false) => {
		setNewParentForGraphSelectedNodes(window.editor, parent, keepsPlace);
		return tell.mock.calls.length;
	};
	// The numbers are running totals. Below the group, the box keeps its place with x = -5.
	// Dropped on `still` without keeping it, it jumps from 0 to -5 in the world, so the message
	// comes. The last drop makes it jump again, but the total stays at 1.
	expect([drop(still), drop(group, true), drop(still), drop(group)]).toEqual([0, 0, 1, 1]);
});

test("who moves or pastes what is turned below a parent that is scaled unevenly hears that it has another form now", () => {
	const floor = createBox("floor");
	// A box that is turned by 45 degrees would have to be skewed to look the same below such a
	// scale. Position, rotation and scaling can't express that.
	floor.scaling.set(8, 0.1, 5);
	const [chair, table] = [createBox("chair"), createBox("table")];
	chair.rotation.y = Math.PI / 4;
	const tell = vi.spyOn(toast, "warning");
	onTestFinished(() => tell.mockRestore());
	const drop = (box: Mesh, parent: Node | Scene) => {
		window.select(box);
		setNewParentForGraphSelectedNodes(window.editor, parent, true);
	};
	drop(table, floor);
	pasteCopies(window.editor, [chair], floor, false);
	expect(tell).not.toHaveBeenCalled();
	pasteCopies(window.editor, [chair], floor, true);
	drop(chair, floor);
	drop(table, window.scene);
	drop(chair, window.scene);
	const title = '"chair" has another form now';
	// The three messages are for the pasted copy, for the chair on its way below the floor and for
	// the chair on its way out. The table isn't turned, so it gives none, and neither does a paste
	// that doesn't keep the place.
	expect(tell.mock.calls.map(([title]) => title)).toEqual([expect.stringContaining("has another form now"), title, title]);
});

test("an undo tells which instances elsewhere go with what it removes", () => {
	const tell = vi.spyOn(toast, "info");
	onTestFinished(() => tell.mockRestore());
	const box = createBox("box");
	createObjects(window.editor, () => [box]);
	undo();
	redo();
	expect(tell).not.toHaveBeenCalled();
	// The instance hangs below a node that the step didn't create, but it can't stay without its
	// source. The first undo was silent because there was no such instance yet.
	box.createInstance("copy").parent = new TransformNode("elsewhere", window.scene); // as agents do it, without a step
	undo();
	expect(tell).toHaveBeenCalledExactlyOnceWith("An instance of what was undone went with it. Redo brings all of it back.");
});

test("what comes back hangs below the successor of its parent, which was read again meanwhile", () => {
	const crane = new TransformNode("crane", window.scene);
	const hook = createBox("hook", crane);
	window.select(hook);
	removeNodes(window.editor);
	// The parent that the removal knew is disposed before the undo. Its name and id are all that
	// connect it with the new node, so the undo can't simply hang the hook below the object it
	// remembers.
	crane.dispose();
	const successor = new TransformNode("crane", window.scene);
	successor.id = crane.id;
	undo();
	expect(hook.parent).toBe(successor);
});

test("merged meshes stand where their sources stand, whatever their parents", () => {
	const [crane, ground] = [new TransformNode("crane", window.scene), new TransformNode("ground", window.scene)];
	crane.position.set(100, 0, 0);
	crane.rotation.y = Math.PI / 2;
	ground.scaling.set(2, 2, 2);
	const sources = [createBox("hook", crane), createBox("stone", ground)];
	sources[0]!.position.set(0, 0, 10);
	sources[1]!.position.set(0, 5, 0);
	sources[0]!.material = new StandardMaterial("iron", window.scene);
	sources[0]!.receiveShadows = true;
	const [lit, dark] = ["sun", "moon"].map((name) => new DirectionalLight(name, new Vector3(0, -1, 0), window.scene));
	const lists = [lit!, dark!].map((light) => new ShadowGenerator(64, light).getShadowMap()!.renderList!);
	// Only the stone casts a shadow, and only from the first light. The merged mesh must therefore
	// enter the first list and stay out of the second.
	lists[0]!.push(sources[1]!);

	const warning = vi.spyOn(toast, "warning");
	// The instance is left out with a warning, while the two meshes are merged.
	mergeMeshes(window.editor, [...sources, sources[0]!.createInstance("second hook")], ground);
	expect(warning).toHaveBeenCalledExactlyOnceWith(expect.stringContaining("One instance was left out"));
	// New meshes are added at the end of the scene's list, so the last one is the result.
	const merged = window.scene.meshes.at(-1)!;
	expect([merged.parent, names(sources), sources.map((mesh) => mesh.parent)]).toEqual([ground, ["hook", "stone"], [crane, ground]]);
	// The crane's turn takes the hook from z = 10 to x = 110, so it spans 109 to 111 there. The
	// ground doubles the stone: its centre is at y = 10 and it reaches 2 to each side, thus up to
	// 12. Together they span -2 to 111 in x and -1 to 12 in y.
	const { minimumWorld, maximumWorld } = merged.refreshBoundingInfo({}).getBoundingInfo().boundingBox;
	// Rounding takes away the small error of the turn, and adding 0 makes 0 of -0, which `toEqual`
	// tells apart.
	const round = (point: Vector3) => point.asArray().map((value) => Math.round(value * 1000) / 1000 + 0);
	expect([round(minimumWorld), round(maximumWorld)]).toEqual([
		[-2, -1, -2],
		[111, 12, 2],
	]);
	expect([merged.receiveShadows, names(lists[0]!), lists[1]]).toEqual([true, ["stone", merged.name], []]);
	// Merging leaves no step in the history, so an undo doesn't take the merged mesh away.
	expect(stack).toHaveLength(0);
});

test("a removed mesh takes along what serves it alone, and undo brings all of it back", async () => {
	const { scene, editor } = window;
	const [ghost, body, other] = [createBox("ghost"), createBox("body"), createBox("other")];
	const skeleton = new Skeleton("bones", "bones", scene);
	const shared = new Skeleton("shared", "shared", scene);
	body.skeleton = skeleton;
	// `ghost` goes and `other` stays, so their common skeleton has to stay, while "bones" serves
	// the body alone and goes with it.
	ghost.skeleton = other.skeleton = shared;
	const child = createBox("hand", body);
	const instance = body.createInstance("twin");
	createBox("twin's hat", instance);
	const collider = new CollisionMesh("collider", scene, body);
	await collider.setType("cube", body);
	const far = createBox("far");
	// The mesh for the distance has no parent, but it belongs to the body as a level of detail and
	// has to go with it.
	body.addLODLevel(100, far);
	const shadows = new ShadowGenerator(64, new DirectionalLight("sun", new Vector3(0, -1, 0), scene)).getShadowMap()!;
	// The order matters: undo must put each mesh back at its former position, not at the end.
	shadows.renderList = [ghost, body, other, instance];
	const animate = (...targets: Node[]) => {
		const group = new AnimationGroup(names(targets).join(), scene);
		for (const target of targets) {
			group.addTargetedAnimation(new Animation("x", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT), target);
		}
		// A value set by hand, which must still be 10 after targets have left the group and come
		// back.
		group.from = 10;
		return group;
	};
	// The first group also animates `other` and must survive with that one target. The second
	// animates the body alone and must go.
	const [mixed] = [animate(other, child, body), animate(body)];
	// A copy, because the scene changes its own list in place and the comparison after the undo
	// would otherwise prove nothing.
	const before = [...scene.meshes];

	window.select(body, ghost);
	removeNodes(editor);
	// The instance "twin" goes because its source goes, and its hat because it hangs below the
	// instance.
	expect(names(scene.meshes)).toEqual(["other"]);
	expect([names(scene.skeletons), names(shadows.renderList), names(scene.animationGroups)]).toEqual([
		["shared"],
		["other"],
		["other,hand,body"],
	]);
	expect(mixed.targetedAnimations).toHaveLength(1);

	undo();
	expect(scene.meshes).toEqual(before);
	expect(names(scene.skeletons)).toEqual(["bones", "shared"]);
	expect(names(shadows.renderList)).toEqual(["ghost", "body", "other", "twin"]);
	expect(names(scene.animationGroups)).toEqual(["other,hand,body", "body"]);
	// The targets return in their old order, too: a simple append would give other, child and body
	// only by chance of the order of removal.
	expect([mixed.targetedAnimations.map(({ target }) => target), mixed.from]).toEqual([[other, child, body], 10]);
	expect(body.instances).toEqual([instance]);
});

test("what was removed is gone from memory once its undo has left the history, without what something else uses", async () => {
	const { scene, editor } = window;
	const shared = new StandardMaterial("shared", scene);
	createBox("other").material = shared;
	const count = () => [scene.meshes, scene.geometries, scene.materials, scene.textures].map(({ length }) => length);
	const before = count();
	// A function of its own, so that no variable of the test keeps the box or its material alive.
	// Only weak references leave it.
	const bringAndRemove = (index: number) => {
		const box = createBox(`box ${index}`);
		const material = new StandardMaterial("own", scene);
		material.diffuseTexture = new Texture(null, scene);
		box.material = material;
		createBox("part", box).material = shared;
		window.select(box);
		removeNodes(editor);
		// The selection would still hold the box.
		window.select();
		return [box, material, material.diffuseTexture].map((object) => new WeakRef<object>(object));
	};
	// Three references for each of 20 removals, 60 in all: the box, its material and its texture.
	const remains = Array.from({ length: 20 }, (_, index) => bringAndRemove(index)).flat();
	const countRemains = async () => {
		// A weak reference holds its object until the present task has ended.
		await new Promise((resolve) => setTimeout(resolve, 10));
		collectGarbage();
		return remains.filter((reference) => reference.deref()).length;
	};
	// With the last removal, these 199 steps make 200, and that removal can still be undone. The
	// rename after the first count pushes it out, so the history holds 200 steps.
	for (let step = 0; step < 199; step++) {
		renameObject(shared, `${step}`);
	}
	expect(await countRemains()).toBe(3); // the last removal can still be undone
	renameObject(shared, "at last");
	expect(await countRemains()).toBe(0);
	// Counting the lists of the scene shows that the shared material survived, although each
	// removed "part" used it, and that nothing else was left over.
	expect(count()).toEqual(before);
});

test("after removing a mesh, users are told that its instances elsewhere were removed, too", () => {
	const info = vi.spyOn(toast, "info");
	onTestFinished(() => info.mockRestore());
	const [lamp, street] = [createBox("lamp"), new TransformNode("street", window.scene)];
	const near = lamp.createInstance("near");
	// Both hang below the street, so the instance goes as part of what the user removes, and
	// nothing needs to be told.
	lamp.parent = near.parent = street;
	window.select(street);
	removeNodes(window.editor);
	expect(info).not.toHaveBeenCalled();
	undo();
	// Now the instance stands outside of what is removed and still goes with its source, which the
	// user can't expect from the selection.
	near.parent = null;
	removeNodes(window.editor);
	expect(info).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^An instance /));
	undo();
	expect(near._isInScene).toBe(true);
});

test("removing one of two meshes with the same skeleton, or undoing its clone, leaves the other its animation", () => {
	const { scene, editor } = window;
	const hero = createBox("hero");
	hero.skeleton = new Skeleton("bones", "bones", scene);
	const group = new AnimationGroup("walk", scene);
	// The target is a bone and no mesh. Whether the animation stays thus depends on who still uses
	// the skeleton.
	group.addTargetedAnimation(new Animation("x", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT), new Bone("hip", hero.skeleton));
	cloneObjects(editor, [hero], { shareSkeleton: true });
	undo();
	// The clone that the undo takes away shares the skeleton, but the hero still uses it, so group
	// and target must both stay.
	expect([scene.animationGroups, group.targetedAnimations.length]).toEqual([[group], 1]);
	redo();
	window.select(scene.meshes[1]!);
	removeNodes(editor);
	expect([scene.animationGroups, group.targetedAnimations.length]).toEqual([[group], 1]);
	window.select(hero);
	removeNodes(editor);
	// With the hero, the last user of the skeleton is gone, and only now skeleton and animation go
	// too.
	expect([scene.skeletons, scene.animationGroups]).toEqual([[], []]);
	undo();
	expect([scene.animationGroups, group.targetedAnimations.length]).toEqual([[group], 1]);
});

test("what moves the shapes of a face comes and goes with it", () => {
	const { scene, editor } = window;
	const face = createBox("face");
	face.morphTargetManager = new MorphTargetManager(scene);
	face.morphTargetManager.addTarget(MorphTarget.FromMesh(face, "smile"));
	const group = new AnimationGroup("laugh", scene);
	const animation = new Animation("smile", "influence", 60, Animation.ANIMATIONTYPE_FLOAT);
	// The animation moves a morph target, which is no node, so a search for animated nodes alone
	// wouldn't find it.
	group.addTargetedAnimation(animation, face.morphTargetManager.getTarget(0));
	cloneObjects(editor, [face], {});
	expect(names(scene.animationGroups)).toEqual(["laugh", "laugh (Clone)"]);
	undo();
	expect(scene.animationGroups).toEqual([group]);
	// An instance has the shapes of its source. Removing it must not take the animation away from
	// the face, which remains.
	window.select(face.createInstance("twin"));
	removeNodes(editor);
	expect(scene.animationGroups).toEqual([group]);
	window.select(face);
	removeNodes(editor);
	expect(scene.animationGroups).toEqual([]);
	undo();
	expect([scene.animationGroups, group.targetedAnimations.length]).toEqual([[group], 1]);
});

test("a child that was removed doesn't come back with a clone of its parent", () => {
	const group = new TransformNode("group", window.scene);
	const child = createBox("child", group);
	createBox("sibling", group);
	window.select(child);
	removeNodes(window.editor);
	cloneObjects(window.editor, [group], {});
	// The second transform node is the clone. The removed child is still kept for the undo, but
	// the clone must not take it over.
	expect(names(window.scene.transformNodes[1]!.getChildren())).toEqual(["sibling"]);
	undo();
	undo();
	// The first undo removes the clone, the second returns the child, and that to its place before
	// its sibling.
	expect(names(group.getChildren())).toEqual(["child", "sibling"]);
});

test("copies keep the shape of a hierarchy, and none is made twice", () => {
	const group = new TransformNode("group", window.scene);
	const lamp = new PointLight("lamp", new Vector3(1, 2, 3), window.scene);
	lamp.parent = group;
	createBox("shade", lamp).position.x = 5;
	const target = createBox("target");
	// The script refers to the lamp by its id. A copied group must refer to its own lamp, not to
	// that of its source.
	group.metadata = { scripts: [{ key: "lamp.ts", enabled: true, values: { lamp: { type: "entity", value: lamp.id } } }] };
	pasteCopies(window.editor, [group], target, true);
	const [copy] = target.getChildren();
	expect(copy!.metadata!.scripts[0].values.lamp.value).toBe(copy!.getChildren()[0]!.id);
	// Nodes and lights are cloned, whereas a mesh becomes an instance; the names tell which way
	// was taken.
	expect([names([copy!]), names(copy!.getDescendants())]).toEqual([["group (Clone)"], ["lamp (Clone)", "shade (Instanced Mesh)"]]);
	expect(copy!.getDescendants()[1]).toMatchObject({ position: { x: 5 } });
	// The shade, the target and one new instance. A fourth mesh would mean that the shade was
	// copied twice, for itself and with its parent.
	expect(window.scene.meshes).toHaveLength(3);
});

test("pasting on what was copied adds as many objects each time, beside it", () => {
	const group = new TransformNode("group", window.scene);
	const chairs = [createBox("chair", group), createBox("stool", group)];
	for (const keepWorldTransform of [false, true, false]) {
		pasteCopies(window.editor, chairs, chairs[1]!, keepWorldTransform);
	}
	// Two originals and three times two copies make 8. As there are as many descendants as
	// children, no copy landed below the stool on which it was pasted.
	expect([group.getChildren().length, group.getDescendants().length]).toEqual([8, 8]);
});

test("copies of a mesh that collides collide once each", async () => {
	const group = new TransformNode("group", window.scene);
	const wall = createBox("wall", group);
	const collider = new CollisionMesh("collider", window.scene, wall);
	await collider.setType("cube", wall);
	for (const source of [group, wall]) {
		pasteCopies(window.editor, [source], null, false);
	}
	// The list is copied first, since pasting adds to `wall.instances`.
	pasteCopies(window.editor, [...wall.instances], null, false);
	const colliders = wall.instances.map((instance) => instance.getChildren().map((child) => (child as InstancedMesh).sourceMesh));
	// Group and wall gave one instance each, and pasting those two gave two more. Each of the four
	// has a single child, an instance of the same collider; two children would mean that it
	// collides twice.
	expect(colliders).toEqual(Array(4).fill([collider]));
	expect(collider.instances).toHaveLength(4);
	undo();
	expect([wall.instances.length, collider.instances.length]).toEqual([2, 2]);
});

test("the shapes in which other instances collide stay as they are when one is copied and the copy undone", async () => {
	const { scene, editor } = window;
	const wall = createBox("wall");
	const twin = wall.createInstance("twin");
	await new CollisionMesh("collider", scene, wall).setType("cube", wall);
	const shadows = new ShadowGenerator(64, new DirectionalLight("sun", new Vector3(0, -1, 0), scene)).getShadowMap()!;
	shadows.renderList = [...scene.meshes];
	// Ids in their order also reveal a shape that was replaced by an equal one, or that came back
	// at another position.
	const read = () => [scene.meshes, shadows.renderList].map((list) => list!.map(({ id }) => id));
	const before = read();
	for (const copy of [() => pasteCopies(editor, [twin], null, false), () => createInstance(editor, wall)]) {
		copy();
		undo();
		expect(read()).toEqual(before);
	}
});

test("the shape in which a new mesh collides goes and comes back with it", async () => {
	const { scene, editor } = window;
	createObjects(editor, () => [createBox("wall")]);
	const wall = scene.getMeshByName("wall") as Mesh;
	createInstance(editor, wall);
	// Added after both steps and without one of its own. An undo still has to take it along with
	// the wall, unlike other children that were added later, which stay in the scene.
	const collider = new CollisionMesh("collider", scene, wall);
	await collider.setType("cube", wall);
	const colliding = () => scene.meshes.map(({ name, parent }) => `${name} < ${parent?.name}`);
	const all = colliding();
	undo();
	// The first undo takes the instance with its shape. The shape of the wall itself stays.
	expect(colliding()).toEqual(["wall < undefined", "collider < wall"]);
	undo();
	expect(colliding()).toEqual([]);
	redo();
	redo();
	expect(colliding()).toEqual(all);
});

test("clones cast the shadows of their sources and collide in the same shape", async () => {
	const { scene, editor } = window;
	const group = new TransformNode("group", scene);
	const wall = createBox("wall", group);
	createBox("lamp", group);
	const shadows = new ShadowGenerator(64, new DirectionalLight("sun", new Vector3(0, -1, 0), scene)).getShadowMap()!;
	shadows.renderList = [wall];
	const collider = new CollisionMesh("collider", scene, wall);
	await collider.setType("sphere", wall);
	cloneObjects(editor, [group], {});
	const [wallClone] = scene.transformNodes[1]!.getChildren();
	expect(shadows.renderList).toEqual([wall, wallClone]);
	// The clone has a collider of its own, of the same type, and no second child.
	expect(wallClone!.getChildren()).toMatchObject([{ type: "sphere" }]);
	undo();
	expect(shadows.renderList).toEqual([wall]);
	pasteCopies(editor, [group], null, false);
	// `pasteCopies` makes an instance instead of a clone, and this casts a shadow from the same
	// light, too.
	expect(shadows.renderList).toEqual([wall, wall.instances[0]]);
});

test("a cloned house keeps all of its windows when the first house is removed", async () => {
	const { scene, editor } = window;
	const house = new TransformNode("house", scene);
	const pane = createBox("pane", house);
	await new CollisionMesh("collider", scene, pane).setType("cube", pane);
	pasteCopies(editor, [pane], null, false);
	cloneObjects(editor, [house], { cloneMaterial: true, shareGeometry: true });
	const clone = scene.transformNodes[1]!;
	const shape = () => [house, clone].map((node) => names(node.getDescendants()));
	expect(shape()[1]).toEqual(shape()[0]);
	const whole = shape()[1];
	window.select(house);
	removeNodes(editor);
	// Each house has four meshes: the pane, its copy, and for each of them the shape in which it
	// collides.
	expect(scene.meshes).toHaveLength(4);
	expect(shape()[1]).toEqual(whole);
	const [ownPane, ownCopy] = clone.getChildren() as [Mesh, InstancedMesh]; // in the order of their sources
	// The cloned copy must be an instance of the cloned pane. If it still had its source in the
	// first house, it would go with that one.
	expect([ownCopy.sourceMesh, ownPane.instances]).toEqual([ownPane, [ownCopy]]);
	undo();
	expect([scene.meshes.length, pane.instances.length]).toEqual([8, 1]);
});

test("a node with a quaternion takes the turn of one with angles", () => {
	const [angles, quaternion] = [createBox("angles"), createBox("quaternion")];
	angles.rotation.y = Math.PI / 2;
	quaternion.rotationQuaternion = Quaternion.Identity();
	pasteTransform(angles, quaternion);
	expect(quaternion.rotationQuaternion.toEulerAngles().y).toBeCloseTo(Math.PI / 2);
	// The source is only read, so it must not get a quaternion by the way.
	expect(angles.rotationQuaternion).toBeNull();
	undo();
	expect(quaternion.rotationQuaternion).toEqual(Quaternion.Identity());
});

test("what was moved in a running game is put there in the edited scene, once the game is over", () => {
	const { scene, editor } = window;
	// The game has an engine and a scene of its own, so its nodes are never part of the edited
	// scene.
	const game = new Scene(new NullEngine());
	giveToGame(game);
	const played = MeshBuilder.CreateBox("lamp", {}, game);
	played.position.set(1, 2, 3);
	const clipboard = new NodeClipboard(editor);
	expect(clipboard.hasTransform).toBe(false);
	clipboard.copyTransform(played);
	// Bodies of the game may move their meshes, while those of the edited scene leave them where
	// the user puts them.
	expect([createAggregate(played).body.disableSync, createAggregate(createBox("crate")).body.disableSync]).toEqual([false, true]);
	// The played lamp ends before anything is pasted, so the clipboard can't rely on the node
	// still being there.
	game.dispose();
	const lamp = createBox("lamp");
	clipboard.pasteTransform(lamp);
	expect(lamp.position.asArray()).toEqual([1, 2, 3]);
	undo();
	expect(lamp.position.asArray()).toEqual([0, 0, 0]);
	expect(scene.meshes).toContain(lamp);
});

test("a model in the place of a box keeps its size, and stands where what it replaces is seen", () => {
	const { scene } = window;
	const [box, crate, model, level] = [
		createBox("box"),
		createBox("crate"),
		new Mesh("model.glb", scene),
		new TransformNode("level", scene),
	];
	const lamp = new TransformNode("lamp", scene);
	for (const root of [model, level]) {
		root.scaling.set(100, 100, 100);
	}
	lamp.parent = level;
	box.position.x = 50;
	lamp.position.x = 3;
	crate.scaling.set(20, 20, 20);
	// The position in the world, but the node's own scale: what is seen in one place and what is
	// stored in the other.
	const look = (node: TransformNode) => [Math.round(node.getAbsolutePosition().x), Math.round(node.scaling.x)];
	const expectPasted = (source: TransformNode, target: TransformNode, expected: number[]) => {
		const before = look(target);
		pasteTransform(source, target);
		expect(look(target)).toEqual(expected);
		// Each case is undone at once, so the next one starts from the same positions and scales.
		undo();
		expect(look(target)).toEqual(before);
	};
	expectPasted(box, model, [50, 100]);
	// The lamp stands at x = 3 below a parent scaled by 100, so it is seen at 300. The model goes
	// there and keeps its own scale of 100.
	expectPasted(lamp, model, [300, 100]);
	expectPasted(lamp, box, [300, 1]);
	expectPasted(box, lamp, [50, 1]);
	// Here the scale goes along: the box takes the 20 of the crate.
	expectPasted(crate, box, [0, 20]);
});

test.each(["track", "group"])("a node whose angles a %s animates takes the turn of an imported one as angles", (kind) => {
	const [imported, door, plain] = [createBox("imported"), createBox("door"), createBox("plain")];
	imported.rotationQuaternion = Quaternion.FromEulerAngles(0, 1, 0);
	// It writes a single angle, so the door must keep its turn in `rotation`. The plain box isn't
	// animated and can take the quaternion as it is.
	const swing = new Animation("swing", "rotation.y", 60, Animation.ANIMATIONTYPE_FLOAT);
	if (kind === "track") {
		door.animations.push(swing);
	} else {
		new AnimationGroup("swing", window.scene).addTargetedAnimation(swing, door);
	}
	pasteTransform(imported, door);
	pasteTransform(imported, plain);
	expect([door.rotationQuaternion, plain.rotationQuaternion]).toEqual([null, imported.rotationQuaternion]);
	// The quaternion was made from an angle of 1 around y, and this is what the door must get
	// back.
	expect(door.rotation.y).toBeCloseTo(1);
	undo();
	undo();
	expect([door.rotation.y, door.rotationQuaternion, plain.rotationQuaternion]).toEqual([0, null, null]);
});

test("clones that no redo can bring back end, those in the scene live on", () => {
	const box = createBox("box");
	createInstance(window.editor, box);
	const [instance] = box.instances;
	undo();
	// After the undo the instance has left its source but isn't disposed, because a redo would
	// bring back the same object.
	expect([instance!.isDisposed(), box.instances]).toEqual([false, []]);
	// A new edit ends redo, so nothing can bring the instance back any more.
	renameObject(box, "crate");
	expect(instance!.isDisposed()).toBe(true);
	createInstance(window.editor, box);
	// Emptying the history also ends the step that made this instance, but what stands in the
	// scene at that time must live on.
	clearUndoRedo();
	expect(box.instances[0]!.isDisposed()).toBe(false);
});

test("a mesh that an undo brings back has its look and its shapes, though a copy of it has ended meanwhile", () => {
	const { scene, editor } = window;
	const wall = createBox("wall");
	wall.material = new StandardMaterial("plaster", scene);
	wall.morphTargetManager = new MorphTargetManager(scene);
	createInstance(editor, wall);
	undo();
	window.select(wall);
	// As a new edit, the removal ends the redo of the instance, which is then disposed. The
	// instance shares its material and morph targets with the wall, which leaves the scene in the
	// same step but can still come back and needs them.
	removeNodes(editor);
	undo();
	expect([names(scene.meshes), names(scene.materials), scene.morphTargetManagers.length]).toEqual([["wall"], ["plaster"], 1]);
});

test("entries whose objects have ended do nothing", () => {
	const { editor, scene } = window;
	const [box, group] = [createBox("box"), new TransformNode("group", scene)];
	group.position.x = 3;
	window.select(box);
	renameObject(box, "crate");
	setNewParentForGraphSelectedNodes(editor, group, false);
	pasteTransform(group, box);
	pasteCutNodes(editor, [box], null, true);
	createInstance(editor, box);
	removeNodes(editor);
	// Disposed without a step, so all six entries of the history are still there and meet objects
	// that have ended.
	box.dispose();
	for (const step of [undo, redo]) {
		for (let count = 0; count < 6; count++) {
			step();
		}
		// The same after six undos and after six redos. The camera and the light container are the
		// scene's own.
		expect([scene.meshes, names(scene.rootNodes)]).toEqual([[], ["camera", "Clustered Light Container", "group"]]);
	}
	// The state before the box was disposed, which no step has touched since. Below the group at x
	// = 3, it was given x = 3, and it kept its place at 6 when it was pasted at the top.
	expect([box.name, box.parent, box.position.x]).toEqual(["crate", null, 6]);
});

test("a model stays whole when it is moved or copied together with what is inside it", () => {
	const { editor, scene } = window;
	const [car, group, truck] = [createBox("car"), new TransformNode("group", scene), new TransformNode("truck", scene)];
	const [wheel, smoke] = [createBox("wheel", createBox("axle", car)), new ParticleSystem("smoke", 10, scene)];
	smoke.emitter = car;
	const whole = [car, wheel.parent!, wheel, smoke];
	const shape = (node: Node): string => [node.name, ...node.getChildren().map(shape)].join("/");

	// Parent and children are selected together. Only the car may change its parent, or axle and
	// wheel would end up side by side in the group.
	window.select(...whole);
	setNewParentForGraphSelectedNodes(editor, group, true);
	expect([shape(group), smoke.emitter]).toEqual(["group/car/axle/wheel", car]);
	// It hangs there already, and its parts stay in it.
	setNewParentForGraphSelectedNodes(editor, group, true);
	expect(shape(group)).toBe("group/car/axle/wheel");
	pasteCutNodes(editor, whole.slice(0, 3) as Node[], truck, false);
	expect(shape(truck)).toBe("truck/car/axle/wheel");
	pasteCopies(editor, whole as Node[], group, false);
	// A single "wheel" in the whole group shows that the parts were copied with the car and not
	// once more for themselves.
	expect([shape(group).match(/wheel/g), shape(truck)]).toEqual([["wheel"], "truck/car/axle/wheel"]);
	// The copied system must come out of the copied car, although both were given as separate
	// objects.
	expect(scene.particleSystems.map(({ emitter }) => emitter)).toEqual([car, group.getChildren()[0]]);
	// Dropped on one of its parts, it stays where it is, and the others go there.
	window.select(...whole, truck);
	setNewParentForGraphSelectedNodes(editor, wheel.parent!, false);
	expect(shape(truck)).toBe("truck/car/axle/wheel");
});

test("a pasted group says which linked scene it lacks", () => {
	const { editor, scene, lines } = window;
	const [street, house] = [new TransformNode("street", scene), new SceneLinkNode("house", scene)];
	house.parent = street;
	// It hangs below the linked scene, so the copy lacks it as well, and the message has to say
	// so.
	createBox("flag", house);
	pasteCopies(editor, [street], null, false);
	expect(lines).toEqual([expect.stringContaining('without the linked scene "house" and what hangs below it')]);
});

test("while a game runs nothing comes, goes or moves to another parent, but values are written", () => {
	const { editor, scene } = window;
	const [box, group] = [createBox("box"), new TransformNode("group", scene)];
	const before = names(scene.rootNodes);
	window.select(box);
	setUndoRedoEnabled(false);
	// The switch belongs to a module, so the tests that follow would otherwise be unable to edit
	// anything.
	onTestFinished(() => setUndoRedoEnabled(true));
	removeNodes(editor);
	setNewParentForGraphSelectedNodes(editor, group, false);
	pasteCutNodes(editor, [box], group, false);
	pasteCopies(editor, [box], null, false);
	createInstance(editor, box);
	cloneObjects(editor, [box], {});
	expect(names(scene.rootNodes)).toEqual(before);
	group.position.x = 3;
	pasteTransform(group, box);
	// Pasting a transform is refused like the edits above, while the rename below is written even
	// now.
	expect(box.position.x).toBe(0);
	renameObject(box, "crate");
	expect(box.name).toBe("crate");
});

test("a particle system leaves and returns with its emitter, and can be given to another mesh", () => {
	const { scene, editor } = window;
	const [chimney, volcano] = [createBox("chimney"), createBox("volcano")];
	const smoke = new ParticleSystem("smoke", 10, scene);
	smoke.emitter = chimney;
	window.select(chimney);
	removeNodes(editor);
	expect(scene.particleSystems).toEqual([]);
	undo();
	expect(scene.particleSystems).toEqual([smoke]);

	window.select(smoke);
	setNewParentForGraphSelectedNodes(editor, new TransformNode("group", scene), false);
	// A transform node can't emit particles, so the system stays with the chimney.
	expect(smoke.emitter).toBe(chimney);
	setNewParentForGraphSelectedNodes(editor, volcano, false);
	expect(smoke.emitter).toBe(volcano);
	undo();
	expect(smoke.emitter).toBe(chimney);

	// As the meshes of imported models.
	volcano.scaling.set(100, 100, 100);
	smoke.minEmitBox = new Vector3(-50, 0, 0);
	const read = ({ minEmitBox, minEmitPower }: typeof smoke) => [minEmitBox.x, minEmitPower];
	setNewParentForGraphSelectedNodes(editor, volcano, false);
	// Below a scale of 100, box and power are divided by 100, -50 to -0.5 and 1 to 0.01, so that
	// the smoke looks as before.
	expect(read(smoke)).toEqual([-0.5, 0.01]);
	undo();
	expect(read(smoke)).toEqual([-50, 1]);
	pasteCopies(editor, [smoke], volcano, false);
	// The copy is converted for its new emitter, and the source keeps its values.
	expect(scene.particleSystems.map((system) => read(system as typeof smoke))).toEqual([
		[-50, 1],
		[-0.5, 0.01],
	]);
	undo();
	removeNodes(editor);
	// With the system selected, only the system goes; its emitter stays.
	expect([scene.particleSystems, scene.meshes]).toEqual([[], [chimney, volcano]]);
});

test("what came with an object ends when nothing can bring it back, but for what others use", () => {
	const { scene, editor } = window;
	const wall = createBox("wall");
	const plaster = new StandardMaterial("plaster", scene);
	wall.material = plaster;
	plaster.diffuseTexture = new Texture("plaster.png", scene);
	createObjects(editor, () => {
		const [door, frame] = [createBox("door"), createBox("frame")];
		const wood = new StandardMaterial("wood", scene);
		wood.diffuseTexture = new Texture("wood.png", scene);
		// The new material borrows a texture that the wall uses, too. This one must outlive the
		// new material.
		wood.bumpTexture = plaster.diffuseTexture;
		frame.parent = door;
		door.material = plaster;
		frame.material = wood;
		return [door];
	});
	undo();
	// "wood" is still there after the undo, because a redo would need it. The rename then ends
	// redo, and with it "wood" and its own texture.
	expect(names(scene.materials)).toEqual(["plaster", "wood"]);
	renameObject(wall, "lonely wall");
	expect([names(scene.meshes), names(scene.materials), names(scene.textures)]).toEqual([["lonely wall"], ["plaster"], ["plaster.png"]]);
});

test("what others have built below a new object stays in the scene, where it stands", () => {
	const { scene, editor } = window;
	createObjects(editor, () => {
		const house = createBox("house");
		createBox("room", house).position.x = 5;
		return [house];
	});
	const [house, room] = scene.meshes as Mesh[];
	house!.position.x = 10;
	// Added below a new object without a step, as if somebody else had built it there meanwhile.
	const bed = createBox("bed", room);
	const lamp = new PointLight("lamp", new Vector3(0, 3, 0), scene);
	lamp.parent = bed;
	undo();
	// House and room both go, so the bed moves to the top. To stay where it stands, it gets x = 10
	// + 5 = 15, and the lamp remains its child.
	expect([names(scene.meshes), bed.parent, bed.position.x, lamp.parent]).toEqual([["bed"], null, 15, bed]);
	redo();
	expect([bed.parent, bed.position.x]).toEqual([room, 0]);
	undo();
	renameObject(bed, "berth");
	// The rename ends redo, so house and room are disposed for good. The bed left them at the undo
	// and must not end with them.
	expect([names(scene.meshes), bed.isDisposed(), lamp.isDisposed()]).toEqual([["berth"], false, false]);
});

// The edits are functions because this table is built when the module loads, before `beforeEach`
// has set `window`.
test.each([
	["removed", () => removeNodes(window.editor)],
	["moved in the tree", () => setNewParentForGraphSelectedNodes(window.editor, new TransformNode("town", window.scene), false)],
	["cut and pasted", () => pasteCutNodes(window.editor, window.scene.meshes, new TransformNode("town", window.scene), false)],
])("locked objects, and those below them, aren't %s, and the user is told", (_, edit) => {
	const info = vi.spyOn(toast, "info");
	onTestFinished(() => info.mockRestore());
	const house = new TransformNode("house", window.scene);
	const [floor, wall, chair] = [createBox("floor"), createBox("wall", house), createBox("chair")];
	for (const node of [floor, house]) {
		setNodeLocked(node, true);
	}
	window.select(floor, wall, chair);
	edit();
	expect([floor, wall].map(({ parent, _isInScene }) => [parent, _isInScene])).toEqual([
		[null, true],
		[house, true],
	]);
	// The chair isn't locked. It must have left the scene or got a parent, which proves that the
	// edit did run for the rest of the selection.
	expect(chair._isInScene && !chair.parent).toBe(false);
	expect(info).toHaveBeenCalledExactlyOnceWith(expect.stringContaining("2 objects are locked"), expect.anything());
});

test("instances of something that falls fall, too", () => {
	const crate = createBox("crate");
	const clone = vi.fn();
	Object.defineProperty(crate, "physicsAggregate", { value: { clone } });
	createInstance(window.editor, crate);
	expect(clone).toHaveBeenCalledExactlyOnceWith(crate.instances[0]);
});

test("an instance of what faces the camera faces it, too", () => {
	const sign = createBox("sign");
	sign.billboardMode = Mesh.BILLBOARDMODE_ALL;
	// The mode is copied by hand when an instance is made, as are position and visibility.
	createInstance(window.editor, sign);
	expect(sign.instances[0]!.billboardMode).toBe(Mesh.BILLBOARDMODE_ALL);
});
