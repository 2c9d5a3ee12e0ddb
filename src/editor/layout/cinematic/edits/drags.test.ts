/*
 * Checks that dragging a key with all later ones also shifts keys that are easily left behind:
 * weight and volume curves, and fades of properties the scene lacks at the time. Each test opens a
 * session on given tracks, drags from the group key at frame 60 and compares the frames that
 * `collect()` returns. Undo and redo run through the shared undo stack, so their order within a
 * test matters.
 */
import { AnimationGroup, FreeCamera, MeshBuilder, type PlainRecord, StandardMaterial, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../../../tests/support/selecting-editor.ts";
import { onCameraSwitchedObservable } from "../../../../tools/observables.ts";
import { defaultPipeline } from "../../../../tools/rendering/edited-effects.ts";
import { clearUndoRedo, onEditedObservable, redo, undo } from "../../../../tools/undoredo.ts";
import type { Editor } from "../../../main.tsx";
import { CinematicSession } from "../session.ts";
import { KeysMove } from "./drags.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

// The undo stack is shared by the module, so steps left from an earlier test would otherwise be
// reached by `undo()`.
beforeEach(() => clearUndoRedo());

const key = (frame: number, value: unknown) => ({ type: "key", frame, value });

const walk = { type: "group", frame: 60, speed: 1, startFrame: 0, endFrame: 60 };

function openCinematic(tracks: PlainRecord[]) {
	const window = createSelectingEditor();
	new AnimationGroup("Walk", window.scene);
	Object.assign(MeshBuilder.CreateBox("wall", {}, window.scene), { id: "wall" });
	const session = new CinematicSession(window.editor as unknown as Editor); // of which it uses viewport and console
	session.open();
	// Cloned because dragging changes keys in place, and the tests later compare with the objects
	// they passed in.
	session.take({ tracks: structuredClone(tracks) });
	return { ...window, session };
}

/** Drags the key at a frame and all that come later. */
function moveAllFrom(session: CinematicSession, frame: number, frames: number): void {
	// The pressed key has to be the session's own object, and only group keys are searched, so a
	// group must start at the given frame.
	const keys = session.cinematic.tracks.flatMap(({ animationGroups = [] }) => animationGroups);
	const move = new KeysMove(session, keys.find((key) => key.frame === frame)!, true);
	move.move(frames);
	move.finish();
}

test("with all later keys go the fades of weight and loudness", () => {
	const { session } = openCinematic([
		{ animationGroup: "Walk", animationGroups: [walk], animationGroupWeight: [key(0, 0), key(60, 0), key(120, 1)] },
		{ sounds: [], soundVolume: [key(30, 1), key(90, 0)] },
	]);
	const readFrames = () =>
		session
			.collect()
			.tracks.map(({ animationGroupWeight = [], soundVolume = [] }: PlainRecord) =>
				[...animationGroupWeight, ...soundVolume].map(({ frame }) => frame),
			);
	const before = readFrames();
	moveAllFrom(session, 60, 15);
	// Frames from 60 on move by 15: 60 to 75, 120 to 135 and 90 to 105. Those at 0 and 30 come
	// earlier and stay.
	expect(readFrames()).toEqual([
		[0, 75, 135],
		[30, 105],
	]);
	undo();
	expect(readFrames()).toEqual(before);
	session.close();
});

/**
 * A cut has no frame of its own, only those of its two halves, hence the fallback to `key1.frame`
 * below.
 */
const cut = (frame: number) => ({ type: "cut", key1: { frame, value: 1 }, key2: { frame, value: 0 } });

test.each([
	[
		"the effect of another camera",
		{ defaultRenderingPipeline: true, propertyPath: "imageProcessing.exposure" },
		({ scene, editor }: ReturnType<typeof openCinematic>) => {
			scene.activeCamera = new FreeCamera("shot", Vector3.Zero(), scene);
			defaultPipeline.create(editor);
			onCameraSwitchedObservable.notify();
		},
	],
	[
		"a material that is still to come",
		{ node: "wall", propertyPath: "material.alpha" },
		({ scene }: ReturnType<typeof openCinematic>) => {
			scene.getMeshById("wall")!.material = new StandardMaterial("paint", scene);
			onEditedObservable.notify({ isShown: false });
		},
	],
])("with all later keys go those that fade %s", (_, target, bring) => {
	const fade = { ...target, keyFrameAnimations: [key(0, 0), key(30, 1), cut(60), key(90, 1)] };
	const window = openCinematic([{ animationGroup: "Walk", animationGroups: [walk] }, fade]);
	const { session } = window;
	const readFrames = () => session.collect().tracks[1].keyFrameAnimations.map(({ frame, key1 }: PlainRecord) => frame ?? key1.frame);
	const isThere = () => session.cinematic.tracks[1]?.keyFrameAnimations?.length === 4;
	// Moved by -40, the cut at 60 lands on 20 and the key at 90 on 50. The cut thus passes the
	// unmoved key at 30, which also tests the sorting.
	const after = [0, 20, 30, 50];
	moveAllFrom(session, 60, -40);
	expect([isThere(), readFrames()]).toEqual([false, after]);
	undo();
	expect(session.collect().tracks[1]).toEqual(fade);
	redo();
	expect(readFrames()).toEqual(after);

	bring(window);
	expect([isThere(), readFrames()]).toEqual([true, after]);
	// This step was recorded while the keys existed only in the stored record; now it must move
	// the loaded ones too.
	undo();
	// The same as in the file, so that the user isn't asked whether to save.
	expect([isThere(), session.collect().tracks[1]]).toEqual([true, fade]);
	redo();
	expect(readFrames()).toEqual(after);
	session.close();
});
