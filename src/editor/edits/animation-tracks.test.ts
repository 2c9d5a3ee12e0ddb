/*
 * Runs the edits of tracks and keys on a real box, then undoes and redoes them to see whether the
 * former state returns. Each test starts with an empty undo history and two tracks, `position.y`
 * at index 0 and `scaling` at index 1. Both have keys on frames 0 and 60, on which the expected
 * numbers rest.
 */
import { type Mesh, MeshBuilder, NullEngine, Scene, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { clearUndoRedo, redo, stack, undo } from "../../tools/undoredo.ts";
import { addKeys, addTrack, KeysMove, removeKey, removeTrack } from "./animation-tracks.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let box: Mesh;

beforeEach(() => {
	clearUndoRedo();
	box = MeshBuilder.CreateBox("box", {}, new Scene(new NullEngine()));
	addTrack(box, "position.y");
	addTrack(box, "scaling");
});

const frames = () => box.animations.map((track) => track.getKeys().map(({ frame }) => frame));

test("a new track spans a second and changes nothing; removed and undone, it has its place again", () => {
	expect(box.animations[0]).toMatchObject({ name: "position.y", targetProperty: "position.y", framePerSecond: 60, loopMode: 0 });
	expect(frames()).toEqual([
		[0, 60],
		[0, 60],
	]);
	const [first, last] = box.animations[1]!.getKeys();
	expect(first!.value).toEqual(box.scaling);
	// Each key needs its own copy of the vector: with a shared one, editing the first key would
	// change the last too.
	expect(first!.value).not.toBe(last!.value);
	const tracks = [...box.animations];
	removeTrack(box, tracks[0]!);
	expect(box.animations).toEqual([tracks[1]]);
	undo();
	expect(box.animations).toEqual(tracks);
});

test("keys take what the object shows, where there is none yet", () => {
	box.position.y = 7;
	addKeys(box, [box.animations[0]!], 30);
	// The first track already has a key on 30, so this step adds one only to `scaling`, and a
	// single undo removes just that.
	addKeys(box, box.animations, 30);
	expect(frames()).toEqual([
		[0, 30, 60],
		[0, 30, 60],
	]);
	expect(box.animations[0]!.getKeys()[1]!.value).toBe(7);
	undo();
	expect(frames()).toEqual([
		[0, 30, 60],
		[0, 60],
	]);
});

test("a pose at the cursor goes into keys that are there, but the values of another time don't", () => {
	const [track] = box.animations;
	box.position.y = 9;
	addKeys(box, [track!], 60);
	expect(track!.getKeys()[1]!.value).toBe(0);
	addKeys(box, [track!], 60, 60);
	expect(track!.getKeys().map(({ value }) => value)).toEqual([0, 9]);
	undo();
	expect(track!.getKeys().map(({ value }) => value)).toEqual([0, 0]);
	box.position.y = 0;
	const steps = stack.length;
	// The box and the animation both give 0 here. With nothing to add or change, `addKeys` returns
	// before it records a step.
	addKeys(box, [track!], 60, 60);
	expect(stack.length).toBe(steps);
});

test("moved keys pass others and come back in their former order", () => {
	addKeys(box, box.animations, 30);
	const keys = [...box.animations[0]!.getKeys()];
	const move = new KeysMove(box, [keys[1]!]);
	// 30 + 30 = 60 ties with `keys[2]`, so the former order decides and `keys[1]` stays ahead.
	// Only 60 + 5 = 65 passes it.
	move.move((frame) => frame + 30);
	move.finish();
	expect(box.animations[0]!.getKeys()).toEqual([keys[0], keys[1], keys[2]]);
	const on = new KeysMove(box, [keys[1]!]);
	on.move((frame) => frame + 5);
	on.finish();
	expect(box.animations[0]!.getKeys()).toEqual([keys[0], keys[2], keys[1]]);
	undo();
	undo();
	expect(box.animations[0]!.getKeys()).toEqual(keys);
	expect(frames()[0]).toEqual([0, 30, 60]);
	redo();
	redo();
	expect(frames()[0]).toEqual([0, 60, 65]);
});

test("the last key may go, and a track that another kind of object left gets none", () => {
	const [height, size] = box.animations;
	for (const key of [...height!.getKeys()]) {
		removeKey(box, height!, key);
	}
	// A mesh has no `intensity`, so `addKeys` skips this track and records nothing. The undo below
	// therefore returns the key removed last, on 60.
	size!.targetProperty = "intensity";
	addKeys(box, [size!], 10);
	expect(frames()).toEqual([[], [0, 60]]);
	undo();
	expect(frames()).toEqual([[60], [0, 60]]);
});

test("an imported sail, which a quaternion turns, follows a track on its angles", () => {
	const quaternion = new Vector3(0, 1, 0).toQuaternion();
	box.rotationQuaternion = quaternion;
	addTrack(box, "rotation.y");
	const [first, last] = box.animations[2]!.getKeys();
	expect([first!.value, last!.value]).toEqual([expect.closeTo(1), expect.closeTo(1)]);
	last!.value = 1 + 2 * Math.PI;
	box.getScene().beginDirectAnimation(box, [box.animations[2]!], 0, 60).goToFrame(30);
	// Frame 30 is halfway from 1 to 1 + 2π, so the box must have turned by 1 + π.
	expect(Vector3.TransformDirection(Vector3.Right(), box.computeWorldMatrix(true)).x).toBeCloseTo(Math.cos(1 + Math.PI));
	undo();
	expect(box.rotationQuaternion).toBe(quaternion);
});
