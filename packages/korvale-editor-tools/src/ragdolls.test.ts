/*
 * Drops small characters onto a floor in a scene without graphics, and compares where their joints
 * and physics boxes end up. `addCharacter` builds a skeleton of two bones with linked joints,
 * `record` supplies a fresh configuration for it, and `run` lets frames pass. The scene is new for
 * each test, so ragdolls and bodies of one test can't disturb the next.
 */
import {
	Bone,
	Matrix,
	MeshBuilder,
	NullEngine,
	PhysicsAggregate,
	PhysicsConstraintType,
	PhysicsShapeType,
	Quaternion,
	Scene,
	Skeleton,
	startPhysics,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createRagdoll, parseRagdollConfiguration, type RagdollConfiguration } from "./ragdolls.ts";

let scene: Scene;
beforeAll(startPhysics);
beforeEach(() => {
	scene = new Scene(new NullEngine());
	// Gravity in centimetres: 9.81 m/s² are 981 units.
	scene.enablePhysics(new Vector3(0, -981, 0));
	// Makes the simulated time depend on the number of frames and not on the speed of the
	// computer; `run` counts on it.
	scene.useConstantAnimationDeltaTime = true;
	const ground = MeshBuilder.CreateBox("ground", { width: 4000, height: 100, depth: 4000 }, scene);
	// The box is 100 high, so its top is at 0 and heights are measured from the floor.
	ground.position.y = -50;
	new PhysicsAggregate(ground, PhysicsShapeType.BOX);
	// Vitest calls the returned function after each test.
	return () => scene.dispose();
});

/** Hips at 1 m and a head at 1.6 m, under an armature, mostly in centimetres, whose Z looks up, as exporters write it. */
function addCharacter({ x = 0, turn = 0, size = 100, unit = 0.01 }) {
	const character = new TransformNode("character", scene);
	character.position.x = x;
	character.rotationQuaternion = Quaternion.FromEulerAngles(0, turn, 0);
	character.scaling.set(size, size, size);
	const armature = new TransformNode("Armature", scene);
	armature.parent = character;
	armature.rotationQuaternion = Quaternion.FromEulerAngles(-Math.PI / 2, 0, 0);
	// With the defaults, size and unit cancel out: the hips are 1 / 0.01 = 100 local units up,
	// which are 100 * 0.01 * 100 = 100 in the world. The head is 60 above them.
	armature.scaling.set(unit, unit, unit);
	const skin = MeshBuilder.CreateBox("skin", { size: 1 }, scene);
	skin.parent = character;
	skin.skeleton = new Skeleton("Skeleton", "Skeleton", scene);
	let above: TransformNode = armature;
	for (const [name, z] of [
		["Hips", 1 / unit],
		["Head", 0.6 / unit],
	] as const) {
		const transform = Matrix.Translation(0, 0, z);
		// The bone made before becomes the parent. For the hips the list is still empty, so they
		// get null and are the root.
		const bone = new Bone(name, skin.skeleton, skin.skeleton.bones.at(-1) ?? null, transform, transform);
		const joint = new TransformNode(name, scene);
		joint.parent = above;
		joint.position.z = z;
		bone.linkTransformNode(joint);
		above = joint;
	}
	const hat = MeshBuilder.CreateBox("hat", { size: 1 }, scene);
	// Hangs on the head's joint without being skinned, like something that the character wears.
	hat.parent = above;
	const [hips, head] = skin.skeleton.bones.map((bone) => bone.getTransformNode()!);
	return { character, skin, hips: hips!, head: head!, hat };
}

const box = { height: 40, width: 30, depth: 20, mass: 10 };
/**
 * Makes a new object for each call, because parsing replaces the axes in place and a test changes
 * the limits.
 */
const record = () => {
	const configuration = {
		skeletonName: "Skeleton",
		scalingFactor: 100,
		runtimeConfiguration: [
			{ name: "Pelvis", bones: ["Hips"], ...box, boxOffset: 0, boneOffsetAxis: [0, 0, 1] },
			{ name: "Head", bones: ["Head"], ...box, joint: PhysicsConstraintType.HINGE, rotationAxis: [1, 0, 0], min: -40, max: 50 },
		],
	};
	parseRagdollConfiguration(configuration);
	return configuration as unknown as RagdollConfiguration; // its axes are vectors now
};

const run = (seconds: number) => {
	for (let frame = 0; frame < seconds * 60; frame++) {
		scene.render();
	}
};
/**
 * Computes the matrix anew, as a joint may have been moved since the last frame.
 */
const heightOf = (node: TransformNode) => node.computeWorldMatrix(true).getTranslation().y;

test.each([
	["as its model stands", {}, 100],
	["turned", { turn: Math.PI / 2 }, 100],
	["of half the size", { size: 50 }, 50],
])("a character %s falls in the pose of that moment, with what it wears, and rises again", (_, options, size) => {
	const { character, hips, head, hat } = addCharacter(options);
	hips.position.y = 30; // in the middle of a bow
	const pose = heightOf(head);
	const ragdoll = createRagdoll(record(), character);
	expect(heightOf(head)).toBeCloseTo(pose, 6);
	// The box is 40 high at scale 100. A character of size 50 has the factor 50 / 100 = 0.5, which
	// gives 20.
	expect(ragdoll.getAggregate(0)!.shape.parameters.size!.y).toBeCloseTo(0.4 * size, 6);
	ragdoll.fall();
	run(1 / 60);
	// A precision of -0.5 allows a difference of about 1.6. Falling for one frame takes only about
	// 981 / 60² = 0.27, but a jump to another pose would show.
	expect(heightOf(head)).toBeCloseTo(pose, -0.5);
	run(4);
	expect(heightOf(hips)).toBeLessThan(0.4 * size);
	expect(Vector3.Distance(head.getAbsolutePosition(), hips.getAbsolutePosition()) / size).toBeCloseTo(0.6, 1);
	expect(Vector3.Distance(hat.getAbsolutePosition(), head.getAbsolutePosition())).toBeCloseTo(0, 3);
	ragdoll.rise();
	// Plays the part of an animation: after `rise()` the joint must stay where it is put, and no
	// body may move it.
	hips.position.set(0, 0, 100);
	hips.rotationQuaternion = null;
	run(0.1);
	expect(heightOf(hips)).toBeCloseTo(size, 3);
	ragdoll.dispose();
	expect(scene.transformNodes.filter(({ name }) => name.endsWith("body"))).toEqual([]);
});

test("of two copies only one falls, and a script on a mesh finds its own character", () => {
	const [one, other] = [addCharacter({}), addCharacter({ x: 1000 })];
	// Both skeletons have the same name, so the right one is found only by searching below the
	// given node. The distance of 1000 keeps the two apart.
	createRagdoll(record(), other.skin.parent as TransformNode).fall();
	run(3);
	expect(heightOf(one.hips)).toBeCloseTo(100, 6);
	expect(heightOf(other.hips)).toBeLessThan(50);
});

// Columns: the node with the script, the unit of the character's armature, and that of the
// measured model, where null stands for a file without `skeletonPlace`.
test.each([
	["above the model", "crowd", 0.01, 0.01],
	["on the model", "character", 0.01, 0.01],
	["on the skinned mesh", "skin", 0.01, 0.01],
	["on a model that isn't the one of the file", "character", 0.01, 1],
	["above the model, with an older file", "crowd", 0.01, null],
	["on the skinned mesh, with an older file", "skin", 0.01, null],
	["on a model that enlarges its bones, with an older file", "character", 100, null],
] as const)("the bodies fit a character whose script is %s", (_, owner, unit, measuredUnit) => {
	const measured = addCharacter({ unit: measuredUnit ?? unit });
	const skeletonPlace = measured.hips.parent!.computeWorldMatrix(true).asArray();
	const { character, skin, hips } = addCharacter({ size: 50, turn: Math.PI / 2, unit });
	const crowd = new TransformNode("crowd", scene);
	character.parent = crowd;
	const owners = { crowd, character, skin };
	skin.parent = hips.parent; // beside the bones, where exporters put it
	// The character has half the measured size, so the factor has to be 0.5. With a measured unit
	// of 1, the saved place gives 50 * 0.01 / 100 = 0.005, which doesn't fit the bones, and the
	// common ancestor is used. In an older file, "crowd" gives 1 / 100 = 0.01 and is passed over
	// for the character with 50 / 100.
	const ragdoll = createRagdoll({ ...record(), ...(measuredUnit && { skeletonPlace }) }, owners[owner]);
	const { shape, transformNode } = ragdoll.getAggregate(0)!;
	expect(shape.parameters.size!.y).toBeCloseTo(20, 4);
	// A quarter turn about Y has y = sin 45°. The sign is ignored, because a quaternion and its
	// negative are the same rotation.
	expect(Math.abs(transformNode.rotationQuaternion!.y)).toBeCloseTo(Math.SQRT1_2, 4);
});

test("of two characters that share a skeleton only one has bodies, until the first ragdoll is removed", () => {
	const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
	const [guard, clone] = [addCharacter({}), addCharacter({ x: 300 })];
	clone.skin.skeleton = guard.skin.skeleton;
	const first = createRagdoll(record(), guard.character);
	expect(warn).not.toHaveBeenCalled();
	const second = createRagdoll(record(), clone.character);
	expect(second.parts).toEqual([]);
	expect(warn.mock.calls.flat()).toEqual([expect.stringContaining("shares it")]);
	// Without parts, this must not drop the guard, whose bones the clone uses too.
	second.fall();
	run(0.1);
	expect(heightOf(guard.hips)).toBeCloseTo(100, 3);
	first.dispose();
	// The second ragdoll still exists, but one without parts doesn't block the skeleton.
	expect(createRagdoll(record(), clone.character).parts).toHaveLength(2);
	warn.mockRestore();
});

test("limits that can't be are named, and a character without a skeleton is refused", () => {
	const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
	const configuration = record();
	// Now greater than the maximum of 50, so the hinge stays without limits and a warning names
	// the part.
	configuration.runtimeConfiguration[1]!.min = 90;
	createRagdoll(configuration, addCharacter({}).character);
	expect(warn.mock.calls.flat()).toEqual([expect.stringContaining('"Head"')]);
	warn.mockRestore();
	expect(() => createRagdoll(configuration, new TransformNode("tree", scene))).toThrow('"tree" has no skeleton');
});

test("before the fall, a character's boxes follow it and push aside what is in the way", () => {
	const { character } = addCharacter({});
	const ragdoll = createRagdoll(record(), character);
	const crate = MeshBuilder.CreateBox("crate", { width: 40, height: 160, depth: 40 }, scene);
	// Covers x from 60 to 100, in the way of a character that walks from 0 to 120.
	crate.position.set(80, 80, 0);
	new PhysicsAggregate(crate, PhysicsShapeType.BOX, { mass: 5 });
	for (let frame = 0; frame < 120; frame++) {
		character.position.x += 1;
		scene.render();
	}
	expect(ragdoll.getAggregate(0)!.transformNode.position.x).toBeCloseTo(120, 0);
	expect(crate.position.x).toBeGreaterThan(120);
});
