/*
 * Fills a scene with objects that refer to one another, then checks what becomes of them when they
 * are saved, loaded, looked up and disposed. `fill` runs before each test, and the scenes that a
 * test adds share its engine. The tests that load a file replace `FileReading.read`, so that the
 * loader receives the text just written. The others parse single records against chosen scenes, or
 * dispose everything repeatedly.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import {
	Animation,
	AnimationGroup,
	AppendSceneAsync,
	ArcRotateCamera,
	Bone,
	CascadedShadowGenerator,
	ClusteredLightContainer,
	DirectionalLight,
	FileReading,
	HemisphericLight,
	ImportMeshAsync,
	Matrix,
	Mesh,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	NullEngine,
	PBRMaterial,
	type PlainRecord,
	PointLight,
	RegisterClass,
	Scene,
	SceneSerializer,
	SelectionOutlineLayer,
	ShadowGenerator,
	Skeleton,
	SpotLight,
	SpriteManager,
	Texture,
	TransformNode,
	UniversalCamera,
	Vector3,
} from "../index.ts";

let engine: NullEngine;
let scene: Scene;

beforeEach(() => {
	engine = new NullEngine();
	scene = new Scene(engine);
	fill(scene);
});

// The replaced reader is global state, so it is taken out again before the next test.
afterEach(() => {
	engine.dispose();
	FileReading.read = null;
});

/**
 * The animations of `fill` differ only in their property; equal keys are built anew with each
 * call.
 */
function move(property: string): Animation {
	const animation = new Animation("move", property, 60, Animation.ANIMATIONTYPE_FLOAT);
	animation.setKeys([
		{ frame: 0, value: 0 },
		{ frame: 60, value: 1 },
	]);
	return animation;
}

/**
 * The box comes first, since the morph target, the shadow generators and one of the animations are
 * tied to it.
 */
function fill(scene: Scene): void {
	const box = MeshBuilder.CreateBox("box", { size: 2 }, scene);
	box.parent = new TransformNode("group", scene);
	box.createInstance("twin").position.x = 5;
	box.thinInstanceAdd([Matrix.Identity(), Matrix.Translation(1, 2, 3)]);
	box.addLODLevel(100, MeshBuilder.CreateBox("far", {}, scene));
	// A level without a mesh has to survive the file as well as the one with a mesh above.
	box.addLODLevel(500, null);
	MeshBuilder.CreateGround("ground", { width: 10, height: 10, subdivisions: 4 }, scene).parent = box;
	MeshBuilder.CreateLines("lines", { points: [Vector3.Zero(), Vector3.Up()] }, scene);

	const target = MorphTarget.FromMesh(box, "tall");
	target.influence = 0.25;
	box.morphTargetManager = new MorphTargetManager(scene);
	box.morphTargetManager.addTarget(target);

	const skinned = MeshBuilder.CreateBox("skinned", {}, scene);
	// A box has 24 vertices, 4 for each of its 6 faces, and each vertex takes 4 bones: 24 * 4 = 96
	// entries, here all of them bone 0.
	skinned.setVerticesData("matricesIndices", new Float32Array(96));
	// Entries 0, 4, 8 and so on get 1 and the rest 0, so each vertex follows the first of its
	// bones fully and its weights add up to 1.
	skinned.setVerticesData(
		"matricesWeights",
		Float32Array.from({ length: 96 }, (_, index) => (index % 4 ? 0 : 1)),
	);
	skinned.skeleton = new Skeleton("bones", "bones", scene);
	// The inner bone is an argument and so is made first: "root" exists before its child "tip".
	const bone = new Bone("tip", skinned.skeleton, new Bone("root", skinned.skeleton));
	const material = new PBRMaterial("shiny", scene);
	material.albedoTexture = new Texture("assets/wood.png", scene);
	skinned.material = material;

	const sun = new DirectionalLight("sun", new Vector3(0, -1, 0), scene);
	new CascadedShadowGenerator(512, sun).addShadowCaster(box);
	const spot = new SpotLight("spot", Vector3.Zero(), Vector3.Up(), 1, 2, scene);
	new ShadowGenerator(512, spot).addShadowCaster(box);
	new HemisphericLight("sky", Vector3.Up(), scene);
	new ClusteredLightContainer("container", [new PointLight("held", Vector3.Zero(), scene)], scene);

	new ArcRotateCamera("orbit", 1, 1, 5, Vector3.Zero(), scene);
	// This isn't the first camera, so a loader that simply took the first one would pick the wrong
	// one.
	scene.activeCamera = new UniversalCamera("walker", Vector3.One(), scene);
	new SelectionOutlineLayer("outline", scene);
	const group = new AnimationGroup("group", scene);
	// The targets are a mesh, a light, a morph target and a bone, so the group has to find objects
	// of four different sorts again.
	for (const [property, animated] of [
		["position.x", box],
		["intensity", sun],
		["influence", target],
		["rotation.y", bone],
	] as const) {
		group.addTargetedAnimation(move(property), animated);
	}
}

/**
 * The arrays are the scene's own, so they shrink as objects are disposed. `satisfies` makes sure
 * that whatever they hold can be disposed, which the last test needs.
 */
const lists = (scene: Scene) =>
	({
		groups: scene.animationGroups,
		lights: scene.lights,
		meshes: scene.meshes,
		nodes: scene.transformNodes,
		cameras: scene.cameras,
		skeletons: scene.skeletons,
		targets: scene.morphTargetManagers,
		materials: scene.materials,
		textures: scene.textures,
		geometries: scene.geometries,
	}) satisfies Record<string, { dispose(): void }[]>;

const counts = (scene: Scene) => Object.fromEntries(Object.entries(lists(scene)).map(([name, { length }]) => [name, length]));

test("everything that a scene can hold comes back from its file, tied together as it was", async () => {
	const text = JSON.stringify(await SceneSerializer.SerializeAsync(scene));
	FileReading.read = async () => new TextEncoder().encode(text).buffer as ArrayBuffer;
	const second = new Scene(engine);
	await AppendSceneAsync("/game/level.korvale", second);
	// Writing the second scene again shows lost ties as well as lost values. Its record goes
	// through JSON text like the first, so members that are `undefined` don't count as
	// differences.
	expect(JSON.parse(JSON.stringify(await SceneSerializer.SerializeAsync(second)))).toEqual(JSON.parse(text));
	// Catches objects that one of the scenes holds without their showing up in the file.
	expect(counts(second)).toEqual(counts(scene));
	expect(second.animationGroups[0]!.targetedAnimations).toHaveLength(4);
});

test("objects of a registered class are saved, read, found and ended with their list", async () => {
	class Flock extends SpriteManager {
		/**
		 * Gets an entry for each call of `dispose`, so a second call shows as well as a missing
		 * one.
		 */
		readonly ended: string[] = [];
		constructor(name: string, scene: Scene) {
			super(name, null, 10, { width: 1, height: 1 }, scene);
		}
		override getClassName = () => "Flock";
		override serialize = () => ({ name: this.name, className: "Flock" });
		override dispose() {
			this.ended.push(this.name);
			super.dispose();
		}
		static override Parse = (record: PlainRecord, scene: Scene) => new Flock(record.name, scene);
	}
	// The loader looks for "KORVALE." followed by the record's `className`, so this name has to
	// end in what `serialize` writes.
	RegisterClass("KORVALE.Flock", Flock);
	new Flock("swallows", scene);
	const text = JSON.stringify(await SceneSerializer.SerializeAsync(scene));
	FileReading.read = async () => new TextEncoder().encode(text).buffer as ArrayBuffer;
	const second = new Scene(engine);
	const [read] = (await ImportMeshAsync("/game/level.korvale", second)).spriteManagers as Flock[];
	expect(read).toBeInstanceOf(Flock);
	expect(second.getSpriteManagerByName("swallows")).toBe(read);
	second.dispose();
	expect(read!.ended).toEqual(["swallows"]);
});

/**
 * The sources are functions because the scene is filled only later, before each test. `parse`
 * returns a list, in which a reference that wasn't found is empty or absent.
 */
const references: [name: string, getSource: () => { serialize(): PlainRecord }, parse: (record: PlainRecord) => unknown[]][] = [
	["a mesh its skeleton", () => scene.getMeshByName("skinned")!, (record) => [Mesh.Parse(record, scene).skeleton]],
	["a mesh its material", () => scene.getMeshByName("skinned")!, (record) => [Mesh.Parse(record, scene).material]],
	["a mesh its geometry", () => scene.getMeshByName("skinned")!, (record) => [Mesh.Parse(record, scene).geometry]],
	["a mesh its morph targets", () => scene.getMeshByName("box")!, (record) => [Mesh.Parse(record, scene).morphTargetManager]],
	[
		"a shadow generator its light",
		() => scene.getLightByName("spot")!.getShadowGenerator()!,
		(record) => [ShadowGenerator.Parse(record, scene)],
	],
	["an animation group its targets", () => scene.animationGroups[0]!, (record) => AnimationGroup.Parse(record, scene).targetedAnimations],
];

test.each(references)("%s is found among the given objects, and nowhere else", (_name, getSource, parse) => {
	const record = getSource().serialize();
	// Stays empty, so a reference that is resolved with this scene alone must have come from
	// `scene`, where it isn't allowed to look.
	const others = new Scene(engine);
	expect(scene.lookOnlyIn([others], () => parse(record)).filter(Boolean)).toEqual([]);
	const found = scene.lookOnlyIn([others, scene], () => parse(record));
	// `every` is true for an empty list, so the length is checked too.
	expect(found.length > 0 && found.every(Boolean)).toBe(true);
});

test("what has ended may be ended again, whatever came meanwhile", () => {
	// `flat` makes a new array, so the loop isn't disturbed when objects leave the scene's lists.
	const all: { dispose(): void }[] = Object.values(lists(scene)).flat();
	for (const object of all) {
		object.dispose();
		object.dispose();
	}
	const box = MeshBuilder.CreateBox("box", {}, scene);
	// The old objects are in no list any more. A removal that didn't check for this would get -1
	// from `indexOf`, and `splice(-1, 1)` would take out the last entry, here the new box.
	for (const object of all.reverse()) {
		object.dispose();
	}
	expect(scene.meshes).toEqual([box]);
	expect(Object.values(counts(scene)).reduce((sum, count) => sum + count)).toBe(2); // the box and its geometry
	scene.dispose();
	scene.dispose();
});
