/*
 * Checks that previews change objects only while they run, and that undo and redo work on the
 * user's values beneath them. The box rests at x = 5, and most groups hold its position at another
 * constant x, so the number found tells whose value is in place. A frame has to be rendered before
 * an animation shows, which is what pass() is for. The undo history is shared by the tests, so it
 * is cleared before each one.
 */
import { Animation, AnimationGroup, Mesh, NullEngine, Scene, StandardMaterial, Vector3 } from "korvale";
import { beforeEach, expect, test } from "vitest";
import { clearUndoRedo, redo, registerSimpleUndoRedo, undo } from "../undoredo.ts";
import { endPreviews, previewAnimations, stopAnimations } from "./animation-preview.ts";

let scene: Scene;
let box: Mesh;

beforeEach(() => {
	clearUndoRedo();
	scene = new Scene(new NullEngine());
	box = new Mesh("Box", scene);
	box.position.set(5, 0, 0);
});

function createGroup(name: string, property: string, x: number) {
	const animation = new Animation(name, property, 60, Animation.ANIMATIONTYPE_VECTOR3, Animation.ANIMATIONLOOPMODE_CYCLE);
	// Both keys have the same value, so the result doesn't depend on how far the animation has
	// run.
	animation.setKeys([0, 60].map((frame) => ({ frame, value: new Vector3(x, 0, 0) })));
	const group = new AnimationGroup(name, scene);
	group.addTargetedAnimation(animation, box);
	return group;
}

const pass = () => {
	scene.getEngine().beginFrame?.();
	scene.render();
};

test("an object returns to its place when the last group that moves it has stopped", () => {
	const { position } = box;
	const groups = [createGroup("Walk", "position", 50), createGroup("Run", "position", 90)];
	previewAnimations([groups[0]!]);
	pass();
	expect(box.position.x).toBe(50);
	// The box is at 50 now, but its original is recorded only once per path, so 5 remains the
	// value to return to.
	previewAnimations([groups[1]!]);
	pass();
	// The second group still moves the position, so stopping the first one must not restore it
	// yet.
	stopAnimations(scene, [groups[0]!]);
	expect(box.position.x).toBe(90);
	stopAnimations(scene, [groups[1]!]);
	expect(box.position.x).toBe(5);
	// The value is copied into the existing vector; a new one would cut off whoever holds a
	// reference to it.
	expect(box.position).toBe(position);
});

test("an object returns to its place when a group that is played once has ended", () => {
	const group = createGroup("Walk", "position", 50);
	// Each render advances the animation by a fixed step, so 70 passes are enough for its 60
	// frames, however fast the test runs.
	scene.useConstantAnimationDeltaTime = true;
	previewAnimations([group], { from: 0, to: 60, loop: false });
	pass();
	expect(box.position.x).toBe(50);
	for (let frame = 0; frame < 70; frame++) {
		pass();
	}
	expect([group.isStarted, box.position.x]).toEqual([false, 5]);
});

test("a group plays in games as before, however it was tried out", () => {
	const group = createGroup("Walk", "position", 50);
	previewAnimations([group]);
	// By now the group is set to loop because of the first preview. The settings remembered then
	// are used again, so stopping gives back false and 1 instead of true and 3.
	previewAnimations([group], { from: 0, to: 30, speed: 3 });
	stopAnimations(scene);
	expect([group.loopAnimation, group.speedRatio]).toEqual([false, 1]);
});

test("an edit that is undone while a group plays counts for the place of rest", () => {
	registerSimpleUndoRedo({ object: box, property: "position.x", oldValue: 1, newValue: 5 });
	const group = createGroup("Walk", "position", 50);
	previewAnimations([group]);
	pass();
	// The step runs on the restored 5 and writes 1, which becomes the new original. The next frame
	// shows 50 again, and ending the preview leaves 1.
	undo();
	pass();
	expect([box.position.x, group.isPlaying]).toEqual([50, true]);
	endPreviews(scene);
	expect([box.position.x, group.isPlaying]).toEqual([1, false]);
});

test("what is set by hand on a moving object is gone with the next frame, and no undo brings a moment of the movement", () => {
	const group = createGroup("Walk", "position", 50);
	previewAnimations([group]);
	pass();
	box.position.x = 70;
	// The old value 50 belongs to the animation. The edit is noted as made on a moving value, so
	// undoing it writes 50 but then puts the user's 5 back.
	registerSimpleUndoRedo({ object: box, property: "position.x", oldValue: 50, newValue: 70 });
	pass();
	undo();
	stopAnimations(scene);
	expect(box.position.x).toBe(5);
	// The note stays with the step after the preview has ended, so this redo and undo leave 5 as
	// well.
	redo();
	undo();
	expect(box.position.x).toBe(5);
});

test("a save goes on when the moved material has left its mesh", () => {
	box.material = new StandardMaterial("Glow", scene);
	previewAnimations([createGroup("Fade", "material.metadata", 1)]);
	// The animated path now leads through null. Restoring has to tolerate that, because an
	// exception here would stop the save that asked for it.
	box.material = null;
	expect(() => endPreviews(scene)).not.toThrow();
});
