/*
 * Checks skeletons, bones and morph targets against a real scene on the null engine, mostly by
 * comparing positions worked out by hand. Each test starts from the same arm of two bones, built
 * anew so that no pose, range or animation leaks from one test into the next. The skinned box
 * serves the tests that need vertices; the others read the bones or their linked nodes directly.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { Animation } from "../../animations/animation.ts";
import { AnimationGroup } from "../../animations/animationGroup.ts";
import { NullEngine } from "../../engine/nullEngine.ts";
import { Matrix } from "../../maths/matrix.ts";
import { Quaternion } from "../../maths/quaternion.ts";
import type { Vector3 } from "../../maths/vector3.ts";
import { Scene } from "../../scene/scene.ts";
import { TransformNode } from "../../scene/transformNode.ts";
import { Bone, type Mesh, MeshBuilder, MorphTarget, MorphTargetManager, Skeleton } from "../index.ts";

let scene: Scene;
let skeleton: Skeleton;
let upper: Bone;
let lower: Bone;
// Each bone stands 10 above its parent, so at rest `upper` is at y = 10 and `lower` at y = 20.
// Most expected numbers below follow from this.
beforeEach(() => {
	scene = new Scene(new NullEngine());
	skeleton = new Skeleton("arm", "arm-id", scene);
	upper = new Bone("upper", skeleton, null, Matrix.Translation(0, 10, 0));
	lower = new Bone("lower", skeleton, upper, Matrix.Translation(0, 10, 0));
});

/**
 * Adding 0 turns -0 into 0, which `toEqual` would otherwise tell apart.
 */
const rounded = (vector: Vector3) => vector.asArray().map((value) => Math.round(value * 1e3) / 1e3 + 0);

/** A small box around (0, 25, 0) that hangs on the lower bone. */
function skinnedBox(): Mesh {
	const mesh = MeshBuilder.CreateBox("skin", { size: 2 }, scene);
	mesh.bakeTransformIntoVertices(Matrix.Translation(0, 25, 0));
	// A box has 24 vertices with four bone slots each. The first slot gets bone index 1, which is
	// `lower`, and below it weight 1; the other three slots count for nothing.
	mesh.setVerticesData(
		"matricesIndices",
		new Float32Array(24 * 4).map((_, at) => (at % 4 === 0 ? 1 : 0)),
	);
	mesh.setVerticesData(
		"matricesWeights",
		new Float32Array(24 * 4).map((_, at) => (at % 4 === 0 ? 1 : 0)),
	);
	mesh.skeleton = skeleton;
	return mesh;
}

test("bones rotate what hangs below them, and each way of writing a rotation shows in the other", () => {
	// A quarter turn carries the child's offset (0, 10, 0) to (-10, 0, 0); added to the upper
	// bone's (0, 10, 0), this gives (-10, 10, 0).
	upper.rotation.z = Math.PI / 2;
	expect(rounded(lower.getAbsolutePosition())).toEqual([-10, 10, 0]);
	upper.rotationQuaternion.set(0, 0, 0, 1);
	expect(upper.rotation.z).toBeCloseTo(0);
	expect(rounded(lower.getAbsolutePosition())).toEqual([0, 20, 0]);
	upper.rotation.z = 1;
	skeleton.returnToRest();
	expect(rounded(lower.getAbsolutePosition())).toEqual([0, 20, 0]);
});

test("a linked node moves its bone, whatever stands above the node", () => {
	const root = new TransformNode("root", scene);
	root.scaling.set(100, 100, 100);
	const node = new TransformNode("joint", scene);
	node.parent = root;
	// The node's local position replaces the bone's: 10 + 10 = 20 in y and 5 in z. If the root's
	// scaling of 100 came through, y would be far larger.
	node.position.set(0, 10, 5);
	lower.linkTransformNode(node);
	expect(rounded(lower.getAbsolutePosition())).toEqual([0, 20, 5]);
});

test("the skin follows the bones, in any order of bones, and also if a matrix was read in between", () => {
	const mesh = skinnedBox();
	const shifts = () => {
		skeleton.prepare();
		const skin = skeleton.getTransformMatrices(mesh);
		// Entries 12 and 13 of each matrix are its shift in x and y, zero while the bone stands in
		// its bind pose.
		return skeleton.bones.map((_, index) => Array.from(skin.subarray(index * 16 + 12, index * 16 + 14)));
	};
	expect(shifts()).toEqual([
		[0, 0],
		[0, 0],
	]);
	lower.position.y = 15;
	// Reading the matrix here must not hide the change from the next `prepare`. The shift is 25 -
	// 20 = 5, the present height less the bind height.
	lower.getLocalMatrix();
	expect(shifts()[1]).toEqual([0, 5]);
	upper.position.x = 3;
	expect(shifts()[1]).toEqual([3, 5]);
	// Reversing in place keeps the same array and length, so only a comparison of the order can
	// notice it. `lower` now comes first, ahead of its own parent.
	skeleton.bones.reverse();
	expect(shifts()).toEqual([
		[3, 5],
		[3, 0],
	]);
});

test("bounds follow the bones and morph targets when asked", () => {
	const mesh = skinnedBox();
	// The box centre is 15 above the upper bone's origin at y = 10, so a quarter turn takes it to
	// (-15, 10, 0). Until the refresh, the bounds still show the unposed box.
	upper.rotation.z = Math.PI / 2;
	expect(rounded(mesh.getBoundingInfo().boundingBox.center)).toEqual([0, 25, 0]);
	mesh.refreshBoundingInfo({ applySkeleton: true });
	expect(rounded(mesh.getBoundingInfo().boundingBox.center)).toEqual([-15, 10, 0]);

	const wide = MorphTarget.FromMesh(mesh, "wide", 0.5);
	// Only x is widened, from 1 to 5 at the right side. At influence 0.5 the maximum becomes 1 +
	// 0.5 * (5 - 1) = 3.
	wide.positions = wide.positions!.map((value, at) => (at % 3 === 0 ? value * 5 : value));
	mesh.morphTargetManager = new MorphTargetManager(scene);
	mesh.morphTargetManager.addTarget(wide);
	mesh.refreshBoundingInfo({ applyMorph: true });
	expect(mesh.getBoundingInfo().maximum.x).toBeCloseTo(3);
});

describe("files", () => {
	test("bring back bones, poses and ranges with the same numbers", () => {
		upper.setLocalMatrix(Matrix.FromArray([0.36, 0.48, -0.8, 0, -0.8, 0.6, 0, 0, 0.48, 0.64, 0.6, 0, 1, 2, 3, 1]));
		skeleton.createAnimationRange("walk", 0, 60);
		// Passing through JSON text leaves plain data only, as a file would.
		const record = JSON.parse(JSON.stringify(skeleton.serialize()));
		const parsed = Skeleton.Parse(record, new Scene(new NullEngine()));
		expect(JSON.parse(JSON.stringify(parsed.serialize()))).toEqual(record);
		expect(parsed.bones[1]!.getParent()).toBe(parsed.bones[0]);
		// The bind heights add up to 10 + 10 = 20, hence -20 in the inverse; the pose given to
		// `upper` above plays no part in it.
		expect(parsed.bones[1]!.getAbsoluteInverseBindMatrix().getTranslation().y).toBe(-20);
	});

	test("morph targets take views of a file's bytes without copying them", () => {
		const bytes = new ArrayBuffer(64);
		// The view starts at byte 4 and covers 36 of the 64 bytes. `toBe` below asks for this very
		// object, so even an equal copy would fail.
		const positions = new Float32Array(bytes, 4, 9).fill(2);
		const manager = MorphTargetManager.Parse({ uniqueId: 7, targets: [{ name: "smile", id: "s", influence: 0.5, positions }] }, scene);
		expect(manager.getTarget(0).positions).toBe(positions);
		expect(manager.serialize()).toMatchObject({ uniqueId: 7, targets: [{ id: "s", influence: 0.5, positions: Array(9).fill(2) }] });
		expect(scene.morphTargetManagers).toEqual([manager]);
	});
});

test("a range plays on all bones, found under its present name", () => {
	const turn = new Animation("turn", "rotation.z", 60, Animation.ANIMATIONTYPE_FLOAT);
	turn.setKeys([
		{ frame: 0, value: 0 },
		{ frame: 60, value: 1 },
	]);
	lower.animations = [turn];
	skeleton.createAnimationRange("old", 0, 60);
	skeleton.getAnimationRanges()[0]!.name = "wave";
	expect(skeleton.beginAnimation("old")).toBeNull();
	// Frame 30 lies halfway between the keys 0 and 60, hence 0.5.
	skeleton.beginAnimation("wave")!.goToFrame(30);
	expect(lower.rotation.z).toBeCloseTo(0.5);

	// A single pose, held; the range no longer plays.
	scene.beginAnimation(skeleton, 15, 15, true);
	scene.render();
	expect([lower.rotation.z, scene.animatables.length]).toEqual([expect.closeTo(0.25), 1]);
});

test("a range of an imported skeleton plays what a group does with its joints", () => {
	const joint = new TransformNode("joint", scene);
	lower.linkTransformNode(joint);
	const rise = new Animation("rise", "position.y", 60, Animation.ANIMATIONTYPE_FLOAT);
	rise.setKeys([0, 60].map((frame) => ({ frame, value: frame })));
	// The group is found by its target, the linked joint, and only because no bone has animations
	// of its own. Its name need not match the range's.
	new AnimationGroup("take", scene).addTargetedAnimation(rise, joint);
	skeleton.createAnimationRange("Walk", 0, 30);
	skeleton.beginAnimation("Walk", true)!.goToFrame(20);
	expect(joint.position.y).toBeCloseTo(20);
});

test("a joint that is rotated by its angles keeps them when a ragdoll moves it", () => {
	const joint = new TransformNode("joint", scene);
	lower.linkTransformNode(joint);
	// The joint has no quaternion, so the matrix must be written back as angles without creating
	// one.
	lower.applyLocalMatrix(Quaternion.FromEulerAngles(0, 0, 0.5).toRotationMatrix());
	expect([joint.rotation.z, joint.rotationQuaternion]).toEqual([expect.closeTo(0.5), null]);
});

test("a clone has bones of its own", () => {
	const clone = skeleton.clone("copy");
	clone.bones[0]!.position.y = 0;
	expect(rounded(clone.bones[1]!.getAbsolutePosition())).toEqual([0, 10, 0]);
	expect(rounded(lower.getAbsolutePosition())).toEqual([0, 20, 0]);
});

test("a clone of a figure goes on walking when the first one is removed, and nothing is played for nobody", () => {
	// A fixed time step for each frame makes the result independent of the machine's speed.
	scene.useConstantAnimationDeltaTime = true;
	const figure = new TransformNode("figure", scene);
	const joint = new TransformNode("joint", scene);
	joint.parent = skinnedBox().parent = figure;
	lower.linkTransformNode(joint);
	const walk = new AnimationGroup("walk", scene);
	const steps = new Animation("steps", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT);
	steps.setKeys([0, 100].map((frame) => ({ frame, value: frame })));
	walk.addTargetedAnimation(steps, joint);
	walk.start(true);
	const clone = figure.clone("clone", null)!;
	figure.dispose();
	// Two readings, two frames apart, show whether `lower` still moves after `figure` is gone.
	const places = [1, 2].map(() => {
		scene.render();
		scene.render();
		return lower.getAbsolutePosition().x;
	});
	expect(places[1]).toBeGreaterThan(places[0]!);
	clone.dispose();
	// With the last figure removed, no animation may be left running.
	expect(scene.animatables).toEqual([]);
});
