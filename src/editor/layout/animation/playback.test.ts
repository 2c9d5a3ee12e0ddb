/*
 * Checks that the values a playback puts on an object don't outlast it, whether an edit, a save or
 * the end of the object comes in between. Each test starts from playRisingBox, which has rendered
 * one pass, so the playback already holds the box at 50 instead of its own 5.
 */
import { Animation, Mesh, NullEngine, Scene, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { endPreviews } from "../../../tools/scene/animation-preview.ts";
import { registerSimpleUndoRedo, registerUndoRedo, undo } from "../../../tools/undoredo.ts";
import { Playback } from "./playback.ts";

function playRisingBox() {
	const scene = new Scene(new NullEngine());
	const box = new Mesh("Box", scene);
	box.position.y = 5;
	const track = new Animation("rise", "position.y", 60, Animation.ANIMATIONTYPE_FLOAT);
	// Both keys have the same value, so the box is at 50 whatever time the pass falls on.
	track.setKeys([0, 60].map((frame) => ({ frame, value: 50 })));
	box.animations = [track];
	let ends = 0;
	const playback = new Playback(
		box,
		0,
		() => {},
		() => void ends++,
	);
	const pass = () => {
		scene.getEngine().beginFrame?.();
		scene.render();
	};
	pass();
	expect(box.position.y).toBe(50);
	return { scene, box, playback, pass, countEnds: () => ends };
}

test("neither an undo nor a copy brings a moment of the playback into the scene", () => {
	const { box, playback, pass } = playRisingBox();
	box.position.set(7, 70, 0);
	// The old value holds the 50 of the playback; after both undos the height must be 5 all the
	// same.
	registerSimpleUndoRedo({ object: box, property: "position", oldValue: new Vector3(0, 50, 0), newValue: new Vector3(7, 70, 0) });
	pass();
	let copied = 0;
	registerUndoRedo({ executeRedo: true, undo() {}, redo: () => void (copied = box.position.y) });
	expect(copied).toBe(5);
	pass();
	playback.stop();
	undo();
	undo();
	expect(box.position.asArray()).toEqual([0, 5, 0]);
});

test("a save ends the playback, and finds the object where it was", () => {
	const { scene, box, pass, countEnds } = playRisingBox();
	endPreviews(scene);
	pass();
	expect([box.position.y, countEnds()]).toEqual([5, 1]);
});

test("a playback whose object has ended is over with its stop", () => {
	const { scene, box, playback, countEnds } = playRisingBox();
	box.dispose();
	playback.stop();
	// The stop has told the end already; this must not tell it again.
	endPreviews(scene);
	expect(countEnds()).toBe(1);
});
