/*
 * Lets small ragdolls fall in real simulations without drawing, and checks where their bones end
 * up. `createChain` builds a ground whose top is at 0 and a character whose bones stand above each
 * other. Each test adds a `Ragdoll` to it, calls `fall` where it needs one, advances time with
 * `run`, and mostly reads world positions through `positionOf`. The physics library has to be
 * loaded first, because `run` is synchronous and can't wait for it.
 */
import { beforeAll, describe, expect, onTestFinished, test } from "vitest";
import {
	Bone,
	Matrix,
	MeshBuilder,
	NullEngine,
	PhysicsAggregate,
	PhysicsConstraintType,
	PhysicsMotionType,
	PhysicsShapeType,
	Quaternion,
	Ragdoll,
	type RagdollBodyConfiguration,
	Scene,
	Skeleton,
	startPhysics,
	TransformNode,
	Vector3,
} from "../index.ts";
import { getPhysicsLibrary } from "./simulation/library.ts";

beforeAll(startPhysics);

/** A chain of bones that stands upright, each 40 long, 200 above a ground. */
function createChain(names: string[], { isLinked = false, rotation = 0, scale = 1 } = {}) {
	const scene = new Scene(new NullEngine());
	onTestFinished(() => scene.dispose());
	scene.enablePhysics(new Vector3(0, -981, 0));
	// `run` counts frames, so the time in a frame mustn't depend on the speed of the machine.
	scene.useConstantAnimationDeltaTime = true;
	const ground = MeshBuilder.CreateBox("ground", { width: 2000, height: 100, depth: 2000 }, scene);
	ground.position.y = -50;
	new PhysicsAggregate(ground, PhysicsShapeType.BOX);
	const character = new TransformNode("character", scene);
	character.position.y = 200;
	character.rotationQuaternion = Quaternion.FromEulerAngles(0, rotation, 0);
	character.scaling.set(scale, scale, scale);
	const skeleton = new Skeleton("skeleton", "skeleton", scene);
	let node: TransformNode = character;
	for (const [index, name] of names.entries()) {
		// With the character at 200, four bones are at 200, 240, 280 and 320.
		const transform = Matrix.Translation(0, index === 0 ? 0 : 40, 0);
		const bone = new Bone(name, skeleton, skeleton.bones.at(-1) ?? null, transform, transform);
		if (isLinked) {
			const joint = new TransformNode(name, scene);
			joint.parent = node;
			joint.position = transform.getTranslation();
			bone.linkTransformNode(joint);
			node = joint;
		}
	}
	const run = (seconds: number) => {
		for (let frame = 0; frame < seconds * 60; frame++) {
			scene.render();
		}
	};
	const positionOf = (name: string) => {
		const bone = skeleton.bones.find((bone) => bone.name === name)!;
		return Vector3.TransformPoint(bone.getAbsolutePosition(), character.computeWorldMatrix(true));
	};
	return { scene, character, skeleton, run, positionOf: positionOf };
}

/**
 * Measured from its bone, a box reaches from 2 to 38 (20 ± 18), which leaves a gap of 2 before the
 * next bone at 40.
 */
const box = (bone: string, more: RagdollBodyConfiguration = {}): RagdollBodyConfiguration => ({
	name: bone,
	bones: [bone],
	width: 10,
	height: 36,
	depth: 10,
	mass: 5,
	boxOffset: 20,
	boneOffsetAxis: Vector3.Up(),
	...more,
});
const root = box("hips", { boxOffset: 0, height: 20 });

describe.each([false, true])("a character whose bones follow nodes: %s", (isLinked) => {
	test("falls, lies on the ground, hangs together, and rises again", () => {
		const { skeleton, character, run, positionOf } = createChain(["hips", "spine", "head", "hat"], { isLinked });
		const rest = skeleton.bones.map((bone) => bone.getAbsoluteMatrix().asArray());
		const ragdoll = new Ragdoll(skeleton, character, [root, box("spine"), box("head")]);
		run(0.5);
		// Exactly equal: while the character stands, bodies follow bones, and nothing is written
		// back.
		expect(skeleton.bones.map((bone) => bone.getAbsoluteMatrix().asArray())).toEqual(rest);
		ragdoll.fall();
		ragdoll.getAggregate(1)!.body.applyImpulse(new Vector3(500, 0, 0));
		run(5);
		const names = ["hips", "spine", "head", "hat"];
		const heights = names.map((name) => positionOf(name).y);
		// It stood from 200 to 320.
		expect(Math.max(...heights)).toBeLessThan(60);
		expect(Math.min(...heights)).toBeGreaterThan(-10);
		for (const [index, name] of names.slice(1).entries()) {
			// `slice(1)` shifts the indices, so `names[index]` is the bone below. The hat has no
			// body, and is moved with the head.
			expect(Vector3.Distance(positionOf(name), positionOf(names[index]!))).toBeCloseTo(40, 0);
		}
		// Its scale is taken off again, whatever others do to the node.
		character.scaling.scaleInPlace(3);
		run(0.1);
		expect(Vector3.Distance(positionOf("head"), positionOf("spine"))).toBeCloseTo(40, 0);
		character.scaling.scaleInPlace(1 / 3);
		ragdoll.dispose();
		expect(character.onDisposeObservable.hasObservers()).toBe(false);
		skeleton.returnToRest();
		expect(skeleton.bones.map((bone) => bone.getAbsoluteMatrix().asArray())).toEqual(rest);
	});
});

test.each([
	["the way it bends", 500, 90],
	["the way it is stretched", -500, -30],
])("a hinge stops at its limit %s", (_, pull, limit) => {
	const { skeleton, character, scene, run } = createChain(["hips", "knee"]);
	scene.getPhysicsEngine()!.gravity.set(pull, -1000, 0);
	// Positive angles rotate upwards to +X.
	const hinge = { joint: PhysicsConstraintType.HINGE, rotationAxis: new Vector3(0, 0, -1) };
	const ragdoll = new Ragdoll(skeleton, character, [root, box("knee", hinge)]);
	ragdoll.parts[1]!.joint!.limits = { min: (-30 * Math.PI) / 180, max: Math.PI / 2 };
	ragdoll.fall();
	const [thigh, shin] = ragdoll.parts.map(({ aggregate }) => aggregate.body);
	// `fall` makes all bodies dynamic, so this has to come after it. With a fixed thigh, the
	// rotation of the shin is the angle of the hinge.
	thigh!.setMotionType(PhysicsMotionType.STATIC);
	shin!.applyImpulse(new Vector3(pull, 0, 0));
	run(3);
	const { z } = shin!.transformNode.rotationQuaternion!.toEulerAngles();
	// The hinge's axis is -Z, so its angle has the opposite sign of the rotation about Z. A
	// precision of -1 allows 5 degrees.
	expect((-z * 180) / Math.PI).toBeCloseTo(limit, -1);
});

test("a rotated and smaller character falls like its model", () => {
	const { skeleton, character, run, positionOf } = createChain(["hips", "spine"], { rotation: Math.PI / 2, scale: 0.5 });
	const frame = { rotation: character.rotationQuaternion!.clone(), scale: 0.5 };
	const ragdoll = new Ragdoll(skeleton, character, [{ ...root, width: 40 }, box("spine")], frame);
	const { parameters } = ragdoll.getAggregate(0)!.shape;
	// 40 × 20 × 10 at half scale. The quarter turn is in the rotation of the node, so width and
	// depth aren't swapped.
	expect(parameters.size!.asArray()).toEqual([20, 10, 5]);
	ragdoll.fall();
	run(3);
	expect(Vector3.Distance(positionOf("hips"), positionOf("spine"))).toBeCloseTo(20, 0);
});

// An empty message means that no fault is expected. In the first entry, width 0 and height -4 are
// both replaced by 20, half the distance of 40 from spine to head.
test.each<[string, RagdollBodyConfiguration[]]>([
	["a box needs sizes above 0", [root, box("spine", { width: 0, height: -4 })]],
	["a body without mass can't fall", [root, box("spine", { mass: 0 })]],
	['there is no bone "tail"', [root, box("tail")]],
	['the bone "spine" has a body already', [root, box("spine"), box("spine")]],
	['the bone "hips" above it has no body', [box("leg")]],
	["", [box("spine"), box("head")]],
	["", [root, { name: "added", bones: ["spine"] }]],
])("a bad entry is named and breaks nothing: %s", (message, entries) => {
	const { skeleton, character, run, positionOf } = createChain(["hips", "spine", "head"]);
	// The fault is only reported if the bone above has more than one child, so the hips need a
	// second one.
	if (message.includes("above it")) {
		new Bone("leg", skeleton, skeleton.bones[0], Matrix.Translation(0, -40, 0));
	}
	const ragdoll = new Ragdoll(skeleton, character, entries);
	ragdoll.fall();
	run(3);
	expect(ragdoll.faults).toEqual(message === "" ? [] : [expect.stringContaining(message)]);
	for (const name of ["hips", "spine", "head"]) {
		const { x, y, z } = positionOf(name);
		expect(Math.hypot(x, y, z)).toBeLessThan(1000);
	}
});

test("thirty falls leave nothing in the library's memory", () => {
	const library = getPhysicsLibrary()!;
	const free: number[] = [];
	for (let round = 0; round < 30; round++) {
		const { scene, skeleton, character, run } = createChain(["hips", "spine", "head"]);
		for (const _ of ["built", "built anew"]) {
			const ragdoll = new Ragdoll(skeleton, character, [root, box("spine"), box("head", { rotationAxis: Vector3.Right() })]);
			ragdoll.fall();
			run(0.2);
			ragdoll.dispose();
			run(0.1);
		}
		// The memory is read right after this, so the scene can't wait for the end of the test to
		// be disposed.
		scene.dispose();
		free.push(library.JoltInterface.prototype.sGetFreeMemory());
	}
	// The second round is the baseline, so what is allocated only once in the first doesn't count.
	// The 28 rounds after it may take less than 10,000 bytes together.
	expect(free[1]! - free.at(-1)!).toBeLessThan(10_000);
});

test("a character can be pushed as soon as it begins to fall", () => {
	const { skeleton, character, run, positionOf } = createChain(["hips", "spine"]);
	const ragdoll = new Ragdoll(skeleton, character, [root, box("spine")]);
	run(0.1);
	ragdoll.fall();
	ragdoll.getAggregate(0)!.body.applyImpulse(new Vector3(2000, 0, 0));
	run(0.2);
	// The initial sway of 10 units per second alone would move the hips only about 2 units in 0.2
	// seconds.
	expect(positionOf("hips").x).toBeGreaterThan(10);
});

test("a ragdoll is hidden and removed with its character", () => {
	const { scene, skeleton, character, run } = createChain(["hips", "spine"]);
	const { transformNode: part } = new Ragdoll(skeleton, character, [root, box("spine")]).getAggregate(0)!;
	character.setEnabled(false);
	run(0.1);
	// The node of a body isn't a child of the character: `_carryBodies` passes the state on in the
	// next step.
	expect(part.isEnabled()).toBe(false);
	character.dispose();
	expect(scene.transformNodes).toEqual([]);
});

test("a figure that walks with a body of its own isn't pushed away by its ragdoll", () => {
	const { character, skeleton, run } = createChain(["hips", "spine"]);
	character.position.y = 60;
	// This body reaches from 0 to 120, and the box of the hips, from 60 to 80, is inside it. They
	// would push each other apart if they collided.
	const { body } = new PhysicsAggregate(character, PhysicsShapeType.BOX, { mass: 80, size: new Vector3(60, 120, 60) });
	const ragdoll = new Ragdoll(skeleton, character, [{ ...root, boxOffset: 10 }, box("spine")]);
	run(1);
	expect(Math.hypot(character.position.x, character.position.z)).toBeLessThan(1);
	expect(character.position.y).toBeCloseTo(60, 0);
	expect(body.getLinearVelocity().length()).toBeLessThan(5);
	ragdoll.dispose();
});

test("what a figure carries passes through its ragdoll, and lies on it once it is let go", () => {
	const { scene, character, skeleton, run } = createChain(["hips"]);
	const crate = MeshBuilder.CreateBox("crate", { size: 20 }, scene);
	new PhysicsAggregate(crate, PhysicsShapeType.BOX, { mass: 1 });
	// As a descendant of the character, the crate counts as part of the figure, although it is in
	// the middle of the box of the hips.
	crate.parent = character;
	const ragdoll = new Ragdoll(skeleton, character, [root]);
	run(0.1);
	crate.parent = null;
	crate.position.set(0, 230, 0);
	run(0.5);
	// The box of the hips ends at 210, and half of the crate is 10, so it comes to rest at 220.
	expect(crate.position.y).toBeCloseTo(220, 0);
	ragdoll.dispose();
});

test("a figure stands again after it has risen, whether or not animations move its joints", () => {
	const { skeleton, character, run, positionOf } = createChain(["hips", "spine"], { isLinked: true });
	const ragdoll = new Ragdoll(skeleton, character, [root, box("spine")]);
	ragdoll.fall();
	run(2);
	expect(positionOf("hips").y).toBeLessThan(60);
	ragdoll.rise();
	run(0.1);
	// No animation runs here, so `rise` itself has to restore the local matrices that `fall` kept.
	expect(positionOf("hips").y).toBeCloseTo(200, 0);
	expect(positionOf("spine").y).toBeCloseTo(240, 0);
});
