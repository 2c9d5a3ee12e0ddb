/*
 * Checks what a changed asset file does to a scene that is already open. The tests share one
 * course: open a scene, write a file into the project, reload it, then look up the results by id
 * or name, because a reload often puts new objects in the place of old ones. Two small models, a
 * crane and a house, are written again with other sizes and parts to imitate a change. Their root
 * must be linked to the asset's path after loading, as that link is what a reload follows.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
	Animation,
	AnimationGroup,
	FileReading,
	HDRCubeTexture,
	type InstancedMesh,
	type Material,
	Mesh,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	type Node,
	NodeMaterial,
	NullEngine,
	ParticleSystem,
	PBRMaterial,
	PhysicsMotionType,
	PhysicsShapeType,
	type PlainRecord,
	PointLight,
	Quaternion,
	Scene,
	SceneSerializer,
	TransformNode,
	Vector3,
} from "korvale";
import { AdvancedDynamicTexture, Text } from "korvale-gui";
import { expect, test, vi } from "vitest";
import { messages } from "../../tests/support/file-shell.ts";
import { createScene, openScene, project, scenePath, startWithOpenProject } from "../../tests/support/scene-folder.ts";
import type { EditorWindow } from "../editor/editor-window.ts";
import { applyMaterialToObject } from "../editor/edits/apply-material.ts";
import { cloneNode } from "../kinds/clone.ts";
import { copyNode } from "../kinds/copy-node.ts";
import { createBody } from "../kinds/mesh/body.ts";
import { SceneLinkNode } from "../kinds/scene-link/scene-link-node.ts";
import { loadImportedSceneFile } from "../loader/import.ts";
import { isEditedMaterial, rememberMaterial } from "../project/material-files.ts";
import { linkToSourceAsset } from "../project/reload/followed-model.ts";
import { saveScene } from "../project/save/scene.ts";
import { setActivity } from "../tools/activity.ts";
import { giveToLink } from "../tools/scene/contents.ts";
import { getEditState, redo, registerUndoRedo, undo } from "../tools/undoredo.ts";
import { followOtherWindows, getReloadableAssetType, reloadAsset } from "./reload.ts";

// Vitest hoists these calls above the imports, so the imported modules already receive the
// replacements.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("../project/progress.tsx", () => import("../../tests/support/progress.ts"));

startWithOpenProject();

/**
 * Strings are written as they are, which lets a test produce damaged files; other content becomes
 * JSON. Takes a path within the project and returns the absolute one that reloadAsset expects.
 */
async function write(path: string, content: unknown): Promise<string> {
	await writeFile(join(project(), path), typeof content === "string" ? content : JSON.stringify(content));
	return join(project(), path);
}

async function open() {
	const { editor, scene, lines } = await createScene();
	// The two panels are reduced to the object that they show, so that tests can see whether a
	// reload hands them the new one.
	const inspector = {
		state: { editedObject: null as unknown },
		setEditedObject: (object: unknown) => void (inspector.state.editedObject = object),
	};
	const animations = {
		state: { animatable: null as unknown },
		setEditedObject: (object: unknown) => void (animations.state.animatable = object),
	};
	Object.assign(editor.layout, { inspector, animations });
	return { editor, scene, lines, inspector, wood: scene.getMaterialById("wood") as PBRMaterial };
}

test("a material that has changed takes the place of the former one wherever that was worn", async () => {
	const { editor, scene, inspector, wood } = await open();
	const countMaterials = () => ({
		meshes: scene.meshes.filter(({ material }) => material?.id === "wood").length,
		parts: scene.multiMaterials.flatMap(({ subMaterials }) => subMaterials).filter((part) => part?.id === "wood").length,
		materials: scene.materials.length,
	});
	// Counted over meshes, parts of multimaterials and the scene's list, so that a wearer left
	// behind or a material left over would show as a different number.
	const before = countMaterials();
	const texture = wood.albedoTexture!;
	inspector.state.editedObject = wood;
	// The record keeps the uniqueId but claims another id. The new material is still found as
	// "wood" below, so the id in the scene outlasts the one in the file.
	const record: PlainRecord = { ...wood.serialize(), id: "another", metallic: 0.25, albedoTexture: null };
	const path = await write("assets/wood.material", record);
	expect(await reloadAsset(editor, path)).toEqual({ path: "assets/wood.material", type: "material", reloaded: 1 });
	const now = scene.getMaterialById("wood") as PBRMaterial;
	expect(now).not.toBe(wood);
	expect([now.metallic, now.uniqueId, inspector.state.editedObject]).toEqual([0.25, wood.uniqueId, now]);
	expect(countMaterials()).toEqual(before);
	// The new version has no texture, and the one that only the former material used must not stay
	// in the scene.
	expect(scene.textures).not.toContain(texture);
});

test("unsaved edits of a material stay when its file changes, but for values that have changed there, too", async () => {
	const { editor, scene, wood } = await open();
	const record = wood.serialize();
	rememberMaterial(wood, record);
	// Three cases meet here: metallic is edited only by the user and stays 0.4, roughness is
	// changed on both sides and takes the file's 0.8, and alpha is changed only in the file and
	// becomes 0.5.
	Object.assign(wood, { metallic: 0.4, roughness: 0.4 });
	await reloadAsset(editor, await write("assets/wood.material", { ...record, roughness: 0.8, alpha: 0.5 }));
	const now = scene.getMaterialById("wood") as PBRMaterial;
	expect([now.metallic, now.roughness, now.alpha]).toEqual([0.4, 0.8, 0.5]);
	expect(isEditedMaterial(now)).toBe(true); // the next save writes it
});

test("after a material has changed, undo and redo put on the new one", async () => {
	const { editor, scene, wood } = await open();
	const [first, second] = scene.meshes.filter((mesh) => mesh.material === wood) as Mesh[];
	const paint = new PBRMaterial("paint", scene);
	// Two separate edits, so that a single undo leaves the first mesh in paint and puts the second
	// back into wood.
	applyMaterialToObject(editor, first, paint);
	applyMaterialToObject(editor, second, paint);
	const change = async (material: Material) =>
		reloadAsset(editor, await write(`assets/${material.name}.material`, { ...material.serialize(), metallic: 0.25 }));
	// At this moment the two meshes wear paint, so their way back to wood exists only in the undo
	// history, which has to learn of the replacement.
	await change(wood);
	undo();
	// Now the first mesh wears paint while the second one's paint is only in the redo history;
	// both have to end with the new version.
	await change(paint);
	redo();
	expect([first, second].map((mesh) => (mesh!.material as PBRMaterial).metallic)).toEqual([0.25, 0.25]);
	undo();
	undo();
	expect([first, second].map((mesh) => mesh!.material)).toEqual([scene.getMaterialById("wood"), scene.getMaterialById("wood")]);
});

test("a material graph that has changed is drawn by the same material, which keeps its ids", async () => {
	const { editor, scene } = await open();
	const material = new NodeMaterial("velvet", scene);
	material.setToDefault();
	material.build();
	const { id, uniqueId } = material;
	const record = material.serialize();
	// Changes the serialized record alone; the living material keeps its old colour until the
	// reload.
	record["blocks"].find(({ name }: PlainRecord) => name === "Color").value = [1, 0, 0];
	const path = await write("assets/velvet.material", { ...record, id: "another" });
	expect((await reloadAsset(editor, path)).reloaded).toBe(1);
	// Exactly one material bears the uniqueId, and it is the same object as before, unlike with
	// other materials, which are replaced.
	expect(scene.materials.filter((other) => other.uniqueId === uniqueId)).toEqual([material]);
	expect(material.id).toBe(id);
	expect(material.serialize()["blocks"]).toEqual(record["blocks"]);

	// Another kind of material was put over the file.
	expect(
		(await reloadAsset(editor, await write("assets/velvet.material", { ...scene.getMaterialById("wood")!.serialize(), uniqueId })))
			.reloaded,
	).toBe(1);
	// A NodeMaterial object can't become a PBRMaterial, so this time a new object takes over the
	// uniqueId, and the former one has to leave the scene.
	expect(scene.materials.filter((other) => other.uniqueId === uniqueId)).toEqual([expect.any(PBRMaterial)]);
});

test("a material graph that another window saves is drawn here, and undo still finds its material", async () => {
	// The spy has to be in place before followOtherWindows registers its listener, which is then
	// taken from the recorded call. Calling it directly lets the test await the handling of a
	// message.
	const listen = vi.spyOn(messages, "on");
	const { editor, scene } = await open();
	const errors: string[] = [];
	Object.assign(editor.layout, { console: { error: (line: string) => errors.push(line) } });
	followOtherWindows(editor);
	const listener = listen.mock.calls[0]!.at(1) as unknown as (kind: string, data: unknown, path: string) => Promise<void>;
	const hear = (kind: string, data: unknown, folder = project()) => listener(kind, data, join(folder, "assets/velvet.material"));
	const material = new NodeMaterial("velvet", scene);
	material.setToDefault();
	material.build();
	const [mesh] = scene.meshes;
	const put = (material: Material | null) => () => void (mesh!.material = material);
	// The history holds the material object itself, so undo and redo work only as long as the
	// reload changes that object instead of replacing it.
	registerUndoRedo({ executeRedo: true, undo: put(mesh!.material), redo: put(material) });
	const record = material.serialize();
	record["blocks"].find(({ name }: PlainRecord) => name === "Color").value = [1, 0, 0];
	// The same material, but reported from the folder of another project.
	await hear("material", { ...record, blocks: [] }, "/a copy of the project");
	await hear("material", record);
	undo();
	redo();
	expect(mesh!.material).toBe(material);
	expect(material.serialize()["blocks"]).toEqual(record["blocks"]);

	// The whole video shows the scene as it was when it began.
	setActivity("rendering-video");
	// Not awaited, because the handling isn't finished until the activity is "editing" again;
	// awaiting it here would block the test. The short pause then gives a premature change time to
	// show.
	const heard = hear("material", { ...record, alpha: 0.5 });
	await new Promise((resolve) => setTimeout(resolve, 20));
	expect(material.alpha).toBe(1);
	setActivity("editing");
	await heard;
	expect(material.alpha).toBe(0.5);

	// A graph with a block that can't be created must leave the former blocks in place and report
	// the failure in the console.
	await hear("material", { ...record, blocks: [{ ...record["blocks"][0], customType: "KORVALE.NoSuchBlock" }] });
	expect(material.serialize()["blocks"]).toEqual(record["blocks"]);
	expect(errors).toEqual([expect.stringContaining("NoSuchBlock")]);
});

/**
 * Builds the crane in a scene of its own and serializes it over the same file each time. The order
 * of the names is the order of the children, and `size` is the edge of each box, by which a test
 * can tell the versions apart.
 */
async function writeCrane(size: number, ...parts: string[]): Promise<string> {
	// Replaces the engine's global reader with one that reads from the disk, which also serves the
	// loading that follows.
	FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;
	const scene = new Scene(new NullEngine());
	const crane = new TransformNode("crane", scene);
	for (const name of parts) {
		const part = MeshBuilder.CreateBox(name, { size }, scene);
		part.parent = crane;
		// One radian about the y axis, stored as a quaternion; a later test finds it again as an
		// angle.
		part.rotationQuaternion = Quaternion.FromEulerAngles(0, 1, 0);
	}
	return write("assets/crane.korvale", await SceneSerializer.SerializeAsync(scene));
}

/**
 * The path to load and the asset to link to are separate, so a test can place the same content as
 * if it came from another file.
 */
async function placeModel(editor: EditorWindow, path: string, name = "assets/crane.korvale"): Promise<TransformNode> {
	const loaded = await loadImportedSceneFile(editor.layout.preview.scene!, path, editor);
	const [root] = loaded!.transformNodes;
	linkToSourceAsset(root!, name);
	return root!;
}

test("a model that has changed takes the place of the former one, and keeps what the user made of that", async () => {
	const path = await writeCrane(1, "arm", "hook");
	const { editor, scene } = await open();
	const before = scene.meshes.length;
	const crane = await placeModel(editor, path);
	// From here on the scene gets what a user might add: a position, scripts, a lamp and an
	// instance attached to the arm, particles, animations and physics. None of it is in the
	// model's file, so a plain replacement would lose it.
	crane.position.x = 7;
	crane.metadata!["scripts"] = [{ key: "crane.ts" }];
	const { id, uniqueId } = crane!;
	const light = new PointLight("lamp", Vector3.Zero(), scene);
	const arm = scene.getMeshByName("arm") as Mesh;
	light.parent = arm;
	const again = arm.createInstance("again");
	again.position.y = 3;
	const flag = new TransformNode("flag", scene);
	flag.parent = again;
	const sparks = new ParticleSystem("sparks", 10, scene);
	sparks.emitter = arm;
	const { id: armId } = arm;
	const instanceId = again.id;
	arm.metadata!["scripts"] = [{ key: "arm.ts" }];
	for (const node of [crane!, arm, again]) {
		node.animations.push(new Animation(`${node.name} turns`, "rotation.y", 60, Animation.ANIMATIONTYPE_FLOAT));
		createBody(node, { shape: { type: PhysicsShapeType.BOX, density: 1 }, body: { motionType: PhysicsMotionType.STATIC } } as never); // the usual values
	}

	// As the editor does it with a node whose angles get a track.
	arm.rotation.copyFrom(arm.rotationQuaternion!.toEulerAngles());
	// Without the quaternion the angles count. The file still stores a quaternion, so the check
	// below shows that the user's form of rotation wins, with y still close to 1.
	arm.rotationQuaternion = null;
	arm.morphTargetManager = new MorphTargetManager(scene);
	const bent = new MorphTarget("bent", 0, scene);
	arm.morphTargetManager.addTarget(bent);
	const bending = new AnimationGroup("bending", scene);
	// This group moves a morph target that the arm in the file doesn't have. After the reload it
	// has nothing left to move and is gone from the scene.
	bending.addTargetedAnimation(new Animation("bend", "influence", 60, Animation.ANIMATIONTYPE_FLOAT), bent);

	editor.layout.animations.setEditedObject(arm);
	// The arm stays, the hook goes and the rope is new.
	await writeCrane(4, "arm", "rope");
	expect((await reloadAsset(editor, path)).reloaded).toBe(1);
	const now = scene.getTransformNodeById(id)!;
	// Another object, but with the former ids, position and scripts, so whatever finds the crane
	// by its id still does.
	expect([now === crane, now.uniqueId, now.position.x, now.metadata!["scripts"]]).toEqual([false, uniqueId, 7, [{ key: "crane.ts" }]]);
	const parts = now.getChildMeshes().map(({ name }) => name);
	expect(parts).toEqual(["arm", "rope"]);
	expect(light.parent).toBe(scene.getMeshByName("arm"));
	expect(light.isDisposed()).toBe(false);
	const instance = scene.getMeshById(instanceId) as InstancedMesh;
	expect([instance.sourceMesh, instance.position.y]).toEqual([light.parent, 3]);
	// The three are the arm, the rope and the instance; the hook no longer counts.
	expect(scene.meshes.length).toBe(before + 3);
	const newArm = scene.getMeshByName("arm")!;
	expect([newArm.id, newArm.metadata!.scripts, sparks.emitter, flag.parent]).toEqual([armId, [{ key: "arm.ts" }], newArm, instance]);
	expect(editor.layout.animations.state.animatable).toBe(newArm);
	expect([newArm.rotationQuaternion, newArm.rotation.y]).toEqual([null, expect.closeTo(1)]);
	expect(scene.animationGroups).not.toContain(bending);
	const given = [now, newArm, instance].map(({ animations, physicsAggregate }) => [animations[0]?.name, physicsAggregate !== null]);
	expect(given).toEqual(["crane", "arm", "again"].map((name) => [`${name} turns`, true]));

	// Without a single root it is another thing, and the old one stays.
	await write("assets/crane.korvale", "{}");
	expect((await reloadAsset(editor, path)).reloaded).toBe(0);
	expect(scene.getTransformNodeById(id)).toBe(now);
});

test("a changed model leaves each part as the user has made it, also after the scene was opened again", async () => {
	const path = await writeCrane(1, "arm", "hook", "rope", "weight");
	const first = await open();
	const crane = await placeModel(first.editor, path);
	const { id } = crane;
	// Saving and opening again makes sure that what is known of the model's original parts isn't
	// held only in memory.
	expect(await saveScene(first.editor, project(), scenePath())).toBe(true);

	const { editor, scene } = await openScene();
	// The reopened editor gets the panel of the first one, which `open` had added.
	Object.assign(editor.layout, { animations: first.editor.layout.animations });
	const find = (name: string) => scene.getMeshByName(name) as Mesh;
	const [arm, hook, weight] = ["arm", "hook", "weight"].map(find) as [Mesh, Mesh, Mesh];
	// The new name must not cut the part off from the "arm" in the file: below, the door gets the
	// new size.
	arm.name = "door";
	hook.position.y = 5;
	const gold = new PBRMaterial("gold", scene);
	hook.material = gold;
	Object.assign(weight, { isPickable: false, checkCollisions: true });
	weight.setEnabled(false);
	// A deletion is an edit, too: the file contains a rope in both versions, yet it must not come
	// back.
	find("rope").dispose();
	const far = MeshBuilder.CreateBox("far", {}, scene);
	arm.addLODLevel(100, far);
	const opening = new AnimationGroup("opening", scene);
	opening.addTargetedAnimation(new Animation("open", "rotation.y", 60, Animation.ANIMATIONTYPE_FLOAT), arm);
	const state = getEditState();

	await writeCrane(4, "arm", "hook", "rope", "weight", "chain");
	// The second round starts from what the first one left, so an edit that survives once but is
	// no longer recognized as one would be lost here.
	for (const _ of [1, 2]) {
		expect((await reloadAsset(editor, path)).reloaded).toBe(1);
		const model = scene.getTransformNodeById(id)!;
		expect(model.getChildMeshes().map(({ name }) => name)).toEqual(["door", "hook", "weight", "chain"]);
		const door = find("door");
		// A box with an edge of 4 reaches from -2 to 2, so the 2 proves that the door has its new
		// geometry; the old one would give 0.5.
		expect(door.refreshBoundingInfo({}).getBoundingInfo().boundingBox.maximum.x).toBe(2);
		expect([find("hook").position.y, find("hook").material, gold.isDisposed]).toEqual([5, gold, false]);
		expect([find("weight").isPickable, find("weight").checkCollisions, find("weight").isEnabled()]).toEqual([false, true, false]);
		expect(door.getLODLevels()).toMatchObject([{ distanceOrScreenCoverage: 100, mesh: far }]);
		expect([scene.animationGroups.includes(opening), opening.targetedAnimations[0]!.target]).toEqual([true, door]);
	}
	// Reloading a model counts as a change of the scene's edit state.
	expect(getEditState()).not.toEqual(state);
});

test("a changed model takes nothing with it that only resembles its parts, also when they go and come again", async () => {
	const path = await writeCrane(1, "arm", "hook");
	const { editor, scene, lines } = await open();
	const crane = await placeModel(editor, path);
	const { id } = crane;
	const arm = scene.getMeshByName("arm") as Mesh;
	// This instance depends on the arm for its mesh, so it can't outlive a version of the file
	// without an arm. The flag below it can.
	const elsewhere = arm.createInstance("elsewhere");
	elsewhere.position.y = 3;
	new TransformNode("flag", scene).parent = elsewhere;
	// The same parts under the same names, but linked to another asset: a change of the crane's
	// file must not touch them, although they hang below the crane.
	const load = await placeModel(editor, path, "assets/load.korvale");
	load.name = "load";
	load.parent = crane;
	const group = new TransformNode("group", scene);
	group.parent = crane;
	scene.getMeshByName("hook")!.parent = group;
	cloneNode(editor, arm)!.parent = crane;
	const linked = await placeModel(editor, path);
	// Belongs to a linked scene from now on, which is why the reloads below count 1 and not 2.
	giveToLink([linked, ...linked.getDescendants()], new SceneLinkNode("yard", scene));

	const change = async (...parts: string[]) => {
		await writeCrane(4, ...parts);
		expect((await reloadAsset(editor, path)).reloaded).toBe(1);
		const nodes: Node[] = [...scene.meshes, ...scene.transformNodes];
		// Parts take over the ids of their predecessors, so this would reveal two nodes that were
		// given the same one.
		expect(new Set(nodes.map(({ uniqueId }) => uniqueId)).size).toBe(nodes.length);
		return scene
			.getTransformNodeById(id)!
			.getDescendants()
			.map(({ name }) => name);
	};
	// The user has taken the hook out of the model.
	const ofUser = ["arm (Clone)", "arm", "group", "hook", "hook", "load"];
	// Without an arm in the file, the crane's own arm goes. The arm that remains belongs to the
	// load, and of the two hooks one is in the group and one in the load.
	expect((await change("hook")).sort()).toEqual(ofUser.sort());
	expect(lines.at(-1)).toContain('"crane" no longer contains "elsewhere"');
	// The file now has two parts of the same name, and both have to appear next to the rope. The
	// hook isn't added again, since it still exists in the group.
	expect((await change("rope", "arm", "hook", "arm")).sort()).toEqual([...ofUser, "rope", "arm", "arm"].sort());
	// The flag's parent stood at y = 3 and is gone, so the flag has taken the 3 into its own
	// position and stays where it was.
	expect(scene.getTransformNodeByName("flag")!.position.y).toBeCloseTo(3);
	expect(linked.isDisposed()).toBe(false);
});

/** A part is written as "name" or, if it has several materials, as "name: first, second". */
async function writeHouse(size: number, scale: number, ...parts: string[]): Promise<string> {
	const scene = new Scene(new NullEngine());
	const house = new Mesh("house", scene); // as in files of the type .glb
	const turning = new AnimationGroup("turning", scene);
	// "wall: bricks, plaster" gives a transform node "wall" with two boxes below it, while "wall"
	// alone is a box itself. Either way it is the first node that gets the scale and the
	// animation.
	for (const [name, below] of parts.map((part) => part.split(": "))) {
		const [part, ...others] = below
			? [new TransformNode(name!, scene), ...below.split(", ").map((name) => MeshBuilder.CreateBox(name, { size }, scene))]
			: [MeshBuilder.CreateBox(name!, { size }, scene)];
		for (const other of others) {
			other.parent = part!;
		}
		part!.parent = house;
		part!.scaling.set(scale, scale, scale);
		// The frame rate carries the size: 60 for a house of size 1 and 120 for size 2, so a test
		// can tell which version of the animation plays.
		turning.addTargetedAnimation(new Animation("turn", "rotation.y", 60 * size, Animation.ANIMATIONTYPE_FLOAT), part!);
	}
	return write("assets/house.korvale", await SceneSerializer.SerializeAsync(scene));
}

async function placeHouse(editor: EditorWindow, path: string): Promise<Mesh> {
	// The root is a mesh here, created before its parts, and therefore the first in the list.
	const [root] = (await loadImportedSceneFile(editor.layout.preview.scene!, path, editor))!.meshes;
	linkToSourceAsset(root!, "assets/house.korvale");
	return root as Mesh;
}

test("pasted copies of a model follow its file, too, and go on showing the meshes of the first", async () => {
	// writeHouse doesn't set the reader as writeCrane does, so the tests with a house do it
	// themselves.
	FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;
	const path = await writeHouse(1, 2, "wall", "door", "sign");
	const { editor, scene } = await open();
	const groupsBefore = scene.animationGroups.length;
	const house = await placeHouse(editor, path);
	const copies = copyNode(editor, house, 2) as InstancedMesh[];
	copies[0]!.position.x = 1000;
	const [, door] = copies[0]!.getChildMeshes();
	// The door is the second child now; the chimney that the next version puts in front makes it
	// the third, so its edit can't be followed by position in the list.
	door!.position.y = 5;
	// Removes the sign from the second copy only.
	copies[1]!.getChildMeshes()[2]!.dispose();
	const ids = [house, ...copies].map(({ id }) => id);

	for (const _ of [1, 2]) {
		await writeHouse(2, 1, "chimney", "wall", "door", "sign");
		// The house and its two copies.
		expect((await reloadAsset(editor, path)).reloaded).toBe(3);
		const [first, ...others] = ids.map((id) => scene.getMeshById(id)!);
		const sources = first!.getChildMeshes();
		for (const [index, copy] of others.entries()) {
			const shown = (copy!.getChildMeshes() as InstancedMesh[]).map(({ sourceMesh }) => sourceMesh);
			// The sources are chimney, wall, door and sign. The first copy shows all four, the
			// second one the first three, as its sign was deleted.
			expect(shown).toEqual(index === 0 ? sources : sources.slice(0, 3));
			// Nobody edited the scale, so the copies take the file's new 1 in place of 2.
			expect(copy!.getChildMeshes().every(({ scaling }) => scaling.x === 1)).toBe(true);
		}
		expect([others[0]!.position.x, others[0]!.getChildMeshes()[2]!.position.y]).toEqual([1000, 5]);
		const groups = scene.animationGroups.slice(groupsBefore);
		// One group for the house and one for each copy, all at the new rate of 60 * 2, and none
		// left over from the former version.
		expect(groups.map(({ targetedAnimations: [first] }) => first!.animation.framePerSecond)).toEqual([120, 120, 120]);
	}
});

test("copies of a part are still there when it gets a second material", async () => {
	FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;
	const path = await writeHouse(1, 1, "wall");
	const { editor, scene } = await open();
	const house = await placeHouse(editor, path);
	const [copy] = copyNode(editor, house.getChildMeshes()[0]!, 1) as [InstancedMesh];
	// Outside the house the copy is tied to the wall only by the mesh that it shows.
	copy.parent = null;
	copy.position.x = 1000;
	const lamp = new PointLight("lamp", Vector3.Zero(), scene);
	lamp.parent = house.getChildMeshes()[0]!;
	await writeHouse(2, 1, "wall: bricks, plaster");
	expect((await reloadAsset(editor, path)).reloaded).toBe(1);
	// The wall was a mesh and is now a transform node with two boxes, so the copy has to change
	// its type as well. It is found by its old id, at its old place, with an instance of each box.
	const now = scene.getTransformNodeById(copy.id)!;
	expect([now.position.x, now.parent]).toEqual([1000, null]);
	expect((now.getDescendants() as InstancedMesh[]).map(({ sourceMesh }) => sourceMesh.name)).toEqual(["bricks", "plaster"]);
});

test("a copy of a part stays with a changed model, wherever it hangs", async () => {
	const path = await writeCrane(1, "arm", "hook");
	const { editor, scene } = await open();
	const crane = await placeModel(editor, path);
	const { id } = crane;
	const hook = scene.getMeshByName("hook")!;
	// The hook moves below the arm while its copy goes directly below the crane, so the copy
	// stands where the file has the original.
	hook.parent = scene.getMeshByName("arm");
	const copy = cloneNode(editor, hook)!;
	copy.parent = crane;
	await writeCrane(4, "arm", "hook");
	expect((await reloadAsset(editor, path)).reloaded).toBe(1);
	const nodes = scene.getTransformNodeById(id)!.getDescendants();
	expect(nodes.map(({ name }) => name).sort()).toEqual(["arm", "hook", copy.name].sort());
	// The copy is still the same object, whereas the hook itself was replaced by the one from the
	// new file.
	expect([nodes.includes(copy), hook.isDisposed()]).toEqual([true, true]);
});

test("a GUI that has changed shows its new controls", async () => {
	const { editor, scene } = await open();
	const gui = AdvancedDynamicTexture.CreateFullscreenUI("Menu", true, scene);
	const other = AdvancedDynamicTexture.CreateFullscreenUI("Other", true, scene);
	other.root.add(new Text("title"));
	// The second GUI serves only to produce content, which is stored under the uniqueId of the
	// first, so that the first one takes it on.
	const path = await write("assets/menu.gui", { uniqueId: gui.uniqueId, content: other.serializeContent() });
	expect((await reloadAsset(editor, path)).reloaded).toBe(1);
	expect([...gui.root.walk()].map(({ name }) => name)).toContain("title");
});

test("surroundings that have changed are shown, and damaged ones aren't", async () => {
	const { editor, scene } = await open();
	// Uses the `path` declared below, which works because the first call comes after that
	// declaration.
	const write = (color: number[]) => {
		// The last line announces 2 rows of 4 columns, which the 8 repetitions of a four-byte
		// colour fill.
		const header = "#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 2 +X 4\n";
		return writeFile(path, Buffer.concat([Buffer.from(header), ...Array(8).fill(Buffer.from(color))]));
	};
	const path = join(project(), "assets/sky.hdr");
	FileReading.read = async (path) => new Uint8Array(await readFile(path)).buffer;
	await write([64, 128, 255, 129]);
	const sky = new HDRCubeTexture(path, scene, 4);
	scene.environmentTexture = sky;
	// The first version has to be ready, or its internal texture couldn't be told from the one
	// that the reload brings.
	await vi.waitFor(() => expect(sky.isReady()).toBe(true));
	const previous = sky.internalTexture;
	await write([255, 0, 0, 129]);
	expect(await reloadAsset(editor, path)).toEqual({ path: "assets/sky.hdr", type: "texture", reloaded: 1 });
	await vi.waitFor(() => expect(sky.internalTexture).not.toBe(previous)); // the previous one shows until then
	const next = sky.internalTexture;
	await writeFile(path, "damaged");
	// The error names the file, and the texture from the last good version stays in use.
	await expect(reloadAsset(editor, path)).rejects.toThrow("sky.hdr");
	expect(sky.internalTexture).toBe(next);
});

test.each([
	["a file that can't be read", "assets/wood.material", "{ damaged"],
	["a material of nobody", "assets/wood.material", { uniqueId: -1 }],
	["a file of another kind", "assets/sky.env", ""],
])("%s changes nothing", async (_, name, content) => {
	const { editor, scene } = await open();
	// Holds the objects themselves, so a material or texture that was added or removed shows up in
	// the comparison.
	const before = [...scene.materials, ...scene.textures];
	const path = await write(name, content);
	// A rejection and a count of 0 are both accepted; what matters is that the scene stays as it
	// was.
	const { reloaded } = await reloadAsset(editor, path).catch(() => ({ reloaded: 0 }));
	expect(reloaded).toBe(0);
	expect([...scene.materials, ...scene.textures]).toEqual(before);
});

test("kinds are known by their endings, however these are written", () => {
	// The uppercase "PNG" is recognized like a lowercase one, while an ending without a reloadable
	// kind and a name without an ending give null.
	expect(["a.PNG", "b.material", "c.gui", "d.json", "e"].map(getReloadableAssetType)).toEqual(["texture", "material", "gui", null, null]);
});
