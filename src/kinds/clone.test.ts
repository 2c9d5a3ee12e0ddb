/*
 * Checks `cloneNode` on real scenes, which run on a `NullEngine` and so need no graphics. The
 * tests build a small tree of nodes, clone it and compare the copy with its source. The rule
 * behind them is that references within the cloned tree lead to the copies, while references to
 * things outside stay as they were. Copies are often found by their position, so these tests also
 * rely on children being cloned in order. `scene` is replaced before each test, whereas `editor`
 * is one object for all of them.
 */
import {
	Animation,
	AnimationGroup,
	Bone,
	ClusteredLightContainer,
	FreeCamera,
	GaussianSplattingMesh,
	type Mesh,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	MultiMaterial,
	NodeMaterial,
	NodeMaterialBlock,
	NullEngine,
	ParticleSystem,
	PBRMaterial,
	PointLight,
	Scene,
	ShadowGenerator,
	Skeleton,
	StandardMaterial,
	Texture,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import type { EditorWindow } from "../editor/editor-window.ts";
import { readCinematic, serializeCinematic } from "../editor/layout/cinematic/document.ts";
import { defaultPipeline } from "../tools/rendering/edited-effects.ts";
import { serializeCameraEffects } from "../tools/rendering/index.ts";
import { cloneNode } from "./clone.ts";
import { SceneLinkNode } from "./scene-link/scene-link-node.ts";
import { addGaussianSplattingMeshPartProxyMesh } from "./splat/add-part.ts";

// Vitest moves this call above the imports, so it also holds for the modules that are imported
// before it in the text.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

let scene: Scene;
/**
 * Just `warn` exists, so cloning that reached for another part of the editor would throw here. Its
 * recorded calls are not reset in `beforeEach`.
 */
const editor = { layout: { console: { warn: vi.fn() } } } as unknown as EditorWindow; // what cloning uses of it

// A fresh scene also lets the tests count on the positions of groups and meshes in its lists.
beforeEach(() => {
	scene = new Scene(new NullEngine());
});

test("the clone of a character moves with its own joints", () => {
	const character = new TransformNode("Character", scene);
	const [joint, skin] = [new TransformNode("Joint", scene), MeshBuilder.CreateBox("Skin", {}, scene)];
	joint.parent = character;
	skin.parent = character;
	skin.skeleton = new Skeleton("Bones", "bones", scene);
	// The link makes the bone take its position from the joint, so moving a node shows which
	// skeleton hangs on it.
	new Bone("Root", skin.skeleton).linkTransformNode(joint);

	const clone = cloneNode(editor, character)!;
	const [ownJoint, ownSkin] = clone.getChildren() as [TransformNode, Mesh]; // in the order of their sources
	ownJoint.position.x = 5;
	// Only the clone's joint was moved, to 5. A skeleton still tied to the source's joint would
	// give 0 for both, and one shared but tied to the new joint 5 for both.
	expect([skin, ownSkin].map(({ skeleton }) => skeleton!.bones[0]!.getAbsolutePosition().x)).toEqual([0, 5]);
});

test("a clone has animations, shapes and script values of its own, and a skeleton wherever its joints are cloned", () => {
	const robot = new TransformNode("Robot", scene);
	const [joint, skin] = [new TransformNode("Joint", scene), MeshBuilder.CreateBox("Skin", {}, scene)];
	joint.parent = robot;
	skin.parent = robot;
	skin.skeleton = new Skeleton("Bones", "bones", scene);
	new Bone("Root", skin.skeleton).linkTransformNode(joint);
	skin.morphTargetManager = new MorphTargetManager(scene);
	skin.morphTargetManager.addTarget(MorphTarget.FromMesh(skin, "Smile", 0.5));
	const stranger = new TransformNode("Stranger", scene);
	// One group, with an animation for each of the targets.
	const animate = (name: string, ...targets: object[]) => {
		const group = new AnimationGroup(name, scene);
		for (const target of targets) {
			group.addTargetedAnimation(new Animation("x", "position.x", 30, Animation.ANIMATIONTYPE_FLOAT), target);
		}
	};
	// "Walk" moves a joint and a bone, "Turn" the root, all within the robot. "Meet" also moves a
	// node that is not cloned.
	animate("Walk", joint, skin.skeleton.bones[0]!);
	animate("Turn", robot);
	animate("Meet", robot, stranger);
	// Script values as an object with numbers for keys: `name("a", "b")` gives `{ 0: { type:
	// "entity", value: "a" }, 1: { type: "entity", value: "b" } }`.
	const name = (...values: string[]) => ({ ...values.map((value) => ({ type: "entity", value })) });
	robot.metadata = { scripts: [{ key: "robot.ts", enabled: true, values: name(skin.id, stranger.id, "Turn", "Meet") }] };

	const clone = cloneNode(editor, robot)!;
	const [ownJoint, ownSkin] = clone.getChildren() as [TransformNode, Mesh]; // in the order of their sources
	// The three groups made above come first in the scene, so these are the new ones. "Meet" has
	// no copy, because one of its targets lies outside the clone.
	const groups = scene.animationGroups.slice(3);
	expect(groups.map(({ name, targetedAnimations }) => [name, targetedAnimations.map(({ target }) => target)])).toEqual([
		["Walk (Clone)", [ownJoint, ownSkin.skeleton!.bones[0]]],
		["Turn (Clone)", [clone]],
	]);
	// Nodes are meant by id and groups by name. The skin and "Turn" now lead to the copies; the
	// stranger and "Meet" were not cloned, so their values stay.
	expect(clone.metadata!.scripts[0].values).toEqual(name(ownSkin.id, stranger.id, "Turn (Clone)", "Meet"));
	ownSkin.morphTargetManager!.getTarget(0).influence = 1;
	expect(skin.morphTargetManager.getTarget(0).influence).toBe(0.5);

	// Sharing the skeleton is asked for but not done: its bone follows a joint that is cloned, and
	// a shared skeleton would keep following the source's joint. Five groups exist by now, three
	// sources and two copies, hence `slice(5)`. As the first copies hold the plain "(Clone)"
	// names, the new ones get a number.
	const sharing = cloneNode(editor, robot, { shareSkeleton: true })!;
	expect(scene.animationGroups.slice(5).map(({ name }) => name)).toEqual(["Walk (Clone) 2", "Turn (Clone) 2"]);
	expect((sharing.getChildren()[1] as Mesh).skeleton).not.toBe(skin.skeleton);
});

test("of figures that are copied together, each script means the clip of its own figure, whatever its name", () => {
	const party = new TransformNode("Party", scene);
	for (const name of ["Knight", "Mage"]) {
		const figure = new TransformNode(name, scene);
		figure.parent = party;
		figure.metadata = { scripts: [{ key: "figure.ts", enabled: true, values: { clip: { type: "entity", value: "Idle" } } }] };
		// Both figures have a group of the same name, and their scripts refer to it by nothing but
		// that name.
		const idle = new AnimationGroup("Idle", scene);
		idle.addTargetedAnimation(new Animation("x", "position.x", 30, Animation.ANIMATIONTYPE_FLOAT), figure);
	}
	// `find` returns the first group of a name. If the copied groups were both called the same,
	// the second figure's script would be led to the first one's clip. The names must therefore
	// differ, and each script must have been given the right one.
	for (const copy of cloneNode(editor, party)!.getChildren()) {
		const name = copy.metadata!.scripts[0].values.clip.value;
		expect(scene.animationGroups.find((group) => group.name === name)!.targetedAnimations[0]!.target).toBe(copy);
	}
});

test("a clone shares what it should and has the rest of its own", () => {
	// The name already ends in "(Clone)", and the copy is expected to keep it without a second
	// one.
	const source = MeshBuilder.CreateBox("Box (Clone)", {}, scene);
	source.material = new StandardMaterial("Paint", scene);
	source.metadata = { customMetadata: { a: "b" } };
	source.skeleton = new Skeleton("Bones", "bones", scene);
	new Bone("Root", source.skeleton);
	const child = new TransformNode("Child", scene);
	child.parent = source;

	const clone = cloneNode(editor, source) as Mesh; // of a mesh
	expect(clone.name).toBe("Box (Clone)");
	expect(clone.getChildren().map((node) => node.name)).toEqual(["Child"]);
	// Clone, source and the two children: four nodes, four ids.
	expect(new Set([clone, source, ...clone.getChildren(), child].map((node) => node.id)).size).toBe(4);
	expect(clone.material).toBe(source.material);
	expect(clone.skeleton).not.toBe(source.skeleton);
	expect(clone.skeleton?.bones).toHaveLength(1);
	expect(clone.geometry).not.toBe(source.geometry);
	// Equal in content but not the same object, so that editing the metadata of one leaves the
	// other alone.
	expect(clone.metadata).toEqual(source.metadata);
	expect(clone.metadata).not.toBe(source.metadata);

	// Each option turns one of the defaults checked above around. The skeleton can be shared here
	// because its bone is linked to no node, unlike in the robot's case.
	const shared = cloneNode(editor, source, {
		cloneMaterial: true,
		shareGeometry: true,
		shareSkeleton: true,
		doNotCloneChildren: true,
	}) as Mesh;
	expect([shared.geometry === source.geometry, shared.skeleton === source.skeleton, shared.material === source.material]).toEqual([
		true,
		true,
		false,
	]);
	expect(shared.getChildren()).toEqual([]);
	// An object that is no node gives null instead of an error.
	expect(cloneNode(editor, {})).toBeNull();
});

test("clones keep names that begin with that of their parent, as those of many models do", () => {
	// A copied child may come back with the new parent's name and a dot before its own, as
	// `AssetNode.clone` passes it. Taking that off must not harm names that have such a beginning
	// by themselves: "Cube.001" below "Cube" must not end up as "001".
	const [cube, part, screw] = ["Cube", "Cube.001", "Cube.001.002"].map((name) => new TransformNode(name, scene)) as [
		TransformNode,
		TransformNode,
		TransformNode,
	];
	part.parent = cube;
	screw.parent = part;
	const names = (clone: TransformNode | null) => [clone, ...clone!.getDescendants()].map((node) => node!.name);
	expect(names(cloneNode(editor, part))).toEqual(["Cube.001 (Clone)", "Cube.001.002"]);
	expect(names(cloneNode(editor, screw, { doNotCloneChildren: true }))).toEqual(["Cube.001.002 (Clone)"]);
	// A clone is added below the parent of its source, as the last child. Both earlier clones are
	// removed, the inner one first, or they would be cloned along with the cube and show up in the
	// last list.
	part.getChildren().at(-1)!.dispose();
	cube.getChildren().at(-1)!.dispose();
	expect(names(cloneNode(editor, cube))).toEqual(["Cube (Clone)", "Cube.001", "Cube.001.002"]);
});

test("a clone has levels of detail of its own, wherever those of its source hang", () => {
	const tree = new TransformNode("Tree", scene);
	// "Near" hangs below the tree like "Fine", while "Far" has no parent. Both are levels of
	// "Fine", and from a distance of 30 nothing is shown.
	const [fine, near, far] = ["Fine", "Near", "Far"].map((name) => MeshBuilder.CreateBox(name, {}, scene)) as [Mesh, Mesh, Mesh];
	fine.parent = tree;
	near.parent = tree;
	fine.addLODLevel(10, near).addLODLevel(20, far).addLODLevel(30, null);
	const clone = cloneNode(editor, tree, { shareGeometry: true })!;
	const [ownFine, ownNear] = clone.getChildren() as [Mesh, Mesh]; // in the order of their sources
	const describe = (mesh: Mesh) => mesh.getLODLevels().map(({ distanceOrScreenCoverage, mesh }) => [distanceOrScreenCoverage, mesh?.name]);
	expect(describe(ownFine)).toEqual(describe(fine));
	// The copy of "Near" that came with the tree has to serve as the level, not a further copy of
	// it.
	expect(ownFine.getLODLevels().map(({ mesh }) => mesh)).toContain(ownNear);
	// A mesh that serves as a level of another one is blocked, as its master decides when it is
	// drawn. A copied level that was left unattached would appear here as a third mesh.
	expect(scene.meshes.filter((mesh) => !mesh.isBlocked)).toEqual([fine, ownFine]);
	// Three sources and three copies, including that of "Far", which lies outside the tree. An id
	// used twice would make it fewer than six.
	expect(new Set(scene.meshes.map(({ id }) => id)).size).toBe(6);
});

test("a clone with a material of its own has the parts of a multi-material for itself, too", () => {
	const house = MeshBuilder.CreateBox("House", {}, scene);
	const [brick, glass] = ["Brick", "Glass"].map((name) => new StandardMaterial(name, scene));
	const whole = new MultiMaterial("Whole", scene);
	// One part is used twice and one slot is empty, as the copy has to keep both the sharing and
	// the gap.
	whole.subMaterials = [brick!, glass!, brick!, null];
	house.material = whole;
	const { subMaterials } = (cloneNode(editor, house, { cloneMaterial: true }) as Mesh).material as MultiMaterial; // of the same class
	expect(subMaterials.map((part) => part?.name)).toEqual(["Brick (Clone)", "Glass (Clone)", "Brick (Clone)", undefined]);
	// The part that is used twice is copied once, so that a change to the clone's brick shows in
	// both places.
	expect(subMaterials[2]).toBe(subMaterials[0]);
	// The source's own list must not have been changed while the parts were replaced.
	expect(whole.subMaterials).toEqual([brick, glass, brick, null]);
});

test("a group is cloned with its captures, and without the scenes that it links to", () => {
	const group = new TransformNode("Group", scene);
	const link = new SceneLinkNode("House", scene);
	const splats = new GaussianSplattingMesh("Statue", scene);
	const statue = addGaussianSplattingMeshPartProxyMesh(splats, scene)!;
	for (const node of [link, statue]) {
		node.parent = group;
	}
	MeshBuilder.CreateBox("Door", {}, scene).parent = link;
	const clone = cloneNode(editor, group)!;
	// The clone has a single descendant. The capture's part still refers to the same `splats`
	// mesh, which lies outside the group, and neither the link nor the door below it came along.
	expect(clone.getDescendants()).toEqual([expect.objectContaining({ name: "Statue", baseGaussianSplattingMesh: splats })]);
	expect(editor.layout.console.warn).toHaveBeenCalledWith(expect.stringContaining('"House" and what hangs below it'));
});

test.each(["Walk (Clone)", "Walk"])('a cinematic still moves the second copy of a figure, by its "%s", when it is opened again', (name) => {
	const guard = new TransformNode("Guard", scene);
	new AnimationGroup("Walk", scene).addTargetedAnimation(new Animation("x", "position.x", 30, Animation.ANIMATIONTYPE_FLOAT), guard);
	// The first copy is made just to be in the way: its group resembles that of the second copy
	// and comes before it in the scene.
	const [, second] = [cloneNode(editor, guard), cloneNode(editor, guard)];
	const context = { getSound: () => null, tell() {} };
	const document = readCinematic({ tracks: [{ animationGroup: "Walk", animationGroups: [] }] }, scene, context);
	// The last group is the second copy's. It is given the name of the first copy's group or of
	// the source's, so a search by name alone would find the wrong one after saving and reading.
	document.cinematic.tracks[0]!.animationGroup = Object.assign(scene.animationGroups.at(-1)!, { name });
	const { tracks } = readCinematic(serializeCinematic(document), scene, context).cinematic;
	expect(tracks[0]!.animationGroup!.targetedAnimations[0]!.target).toBe(second);
});

test("what is cloned along shines, smokes and sees as its source does", () => {
	const street = new TransformNode("Street", scene);
	const [lamp, star] = ["Lamp", "Star"].map((name) => new PointLight(name, Vector3.Zero(), scene)) as [PointLight, PointLight];
	const camera = new FreeCamera("Camera", Vector3.Zero(), scene);
	const post = MeshBuilder.CreateBox("Post", {}, scene);
	for (const node of [lamp, star, camera, post]) {
		node.parent = street;
	}
	const shadows = new ShadowGenerator(256, lamp);
	shadows.bias = 0.5;
	// The post is cloned along with the lamp, so its copy has to find its way into this list, too.
	shadows.addShadowCaster(post);
	const container = new ClusteredLightContainer("Container", [star], scene);
	defaultPipeline.slotOf(camera).make().bloomEnabled = true;
	new ParticleSystem("Smoke", 10, scene).emitter = post;

	const clones = cloneNode(editor, street)!.getChildren() as [PointLight, PointLight, FreeCamera, Mesh]; // in the order of their sources
	const [ownLight, ownStar, ownCamera, ownPost] = clones;
	expect(ownLight.getShadowGenerator()).toMatchObject({ bias: 0.5 });
	// Old and new lamp light the same scene, so both posts cast shadows in the light of either.
	for (const light of [lamp, ownLight]) {
		expect(light.getShadowGenerator()!.getShadowMap()!.renderList).toEqual([post, ownPost]);
	}
	// The container is not part of the street. The new star has to be added to it, beside its
	// source.
	expect(container.lights).toEqual([star, ownStar]);
	expect(scene.particleSystems.map(({ name, emitter }) => [name, emitter])).toEqual([
		["Smoke", post],
		["Smoke", ownPost],
	]);
	// The effects must agree in everything but the id of the camera that they belong to.
	expect(serializeCameraEffects(ownCamera)).toEqual({ ...serializeCameraEffects(camera), cameraId: ownCamera.id });
});

test("cloned walls have one material, whose tiling is their own, and show the same image", () => {
	const house = new TransformNode("House", scene);
	const bricks = new PBRMaterial("Bricks", scene);
	bricks.albedoTexture = new Texture("assets/bricks.png", scene);
	// The same texture object in two slots, which the clone must keep as one object as well.
	bricks.clearCoat.texture = bricks.albedoTexture;
	const graph = new NodeMaterial("Graph", scene);
	graph.setToDefault();
	graph.attachedBlocks.push(Object.assign(new NodeMaterialBlock("TextureBlock", "Image"), { texture: bricks.albedoTexture }));
	// Two walls share the bricks, and the third has a node material that holds the same texture in
	// a block.
	for (const material of [bricks, bricks, graph]) {
		const wall = MeshBuilder.CreateBox("Wall", {}, scene);
		wall.parent = house;
		wall.material = material;
	}
	const clone = cloneNode(editor, house, { cloneMaterial: true })!;
	const [first, second, third] = clone.getChildMeshes().map(({ material }) => material) as [PBRMaterial, PBRMaterial, NodeMaterial]; // of the same classes
	// The shared material was copied once for both walls, not once for each.
	expect(first).toBe(second);
	expect(first.clearCoat.texture).toBe(first.albedoTexture);
	// Takes the first active texture of each material. Its tiling is changed on the copy, yet
	// `internalTexture`, the image itself, stays that of the source, so it is not loaded again.
	for (const [texture] of [first, third].map((material) => material.getActiveTextures() as Texture[])) {
		texture!.uScale = 7;
		expect(texture!.internalTexture).toBe(bricks.albedoTexture.internalTexture);
	}
	// Still the default, although both copies were set to 7.
	expect((bricks.albedoTexture as Texture).uScale).toBe(1);
});
