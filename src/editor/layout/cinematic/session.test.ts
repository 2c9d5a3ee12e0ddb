/*
 * Drives cinematic sessions against scenes and compares what a shown frame puts into the scene
 * with what the scene has of its own. A session is opened on a cloned record, then sought, played
 * or edited, while frames are rendered one by one so that a count of renders stands for a frame
 * number. Tests that involve files start from a saved harbour scene; many others use a door whose
 * x is 100 plus the frame number while its own x is 5, so the two can't be confused. A save or
 * another reader holds the shown frame back, and it returns only after the end of the reading is
 * told. Undo steps live outside the sessions, so they outlast a closed one and are cleared before
 * each test.
 */
import {
	Animation,
	AnimationGroup,
	ArcRotateCamera,
	FreeCamera,
	MeshBuilder,
	PhysicsMotionType,
	PhysicsShapeType,
	type PlainRecord,
	type Scene,
	startPhysics,
	type TransformNode,
	Vector3,
} from "korvale";
import type { CinematicKey, CinematicTrack } from "korvale-editor-tools";
import { beforeEach, expect, test, vi } from "vitest";
import { harbour, prepareForCinematic, readAnimated } from "../../../../tests/support/cinematic.ts";
import { compare, createScene, project, readFolder, scenePath, startWithSceneFolder } from "../../../../tests/support/scene-folder.ts";
import { createSelectingEditor } from "../../../../tests/support/selecting-editor.ts";
import { createBody } from "../../../kinds/mesh/body.ts";
import { SoundNode } from "../../../kinds/sound/sound-node.ts";
import { saveScene } from "../../../project/save/scene.ts";
import { setActivity } from "../../../tools/activity.ts";
import { onCameraSwitchedObservable, onSceneClosingObservable, onSceneOpenedObservable } from "../../../tools/observables.ts";
import { defaultPipeline } from "../../../tools/rendering/edited-effects.ts";
import {
	endPreviews,
	previewAnimations,
	readWithoutPreview,
	shownCinematic,
	tellSceneIsRead,
} from "../../../tools/scene/animation-preview.ts";
import {
	clearUndoRedo,
	getEditState,
	hasUnsavedEdits,
	noteSavedState,
	onEditedObservable,
	onUndoObservable,
	redo,
	registerSimpleUndoRedo,
	undo,
} from "../../../tools/undoredo.ts";
import type { EditorWindow } from "../../editor-window.ts";
import { pasteCopies, pasteCutNodes } from "../../edits/paste.ts";
import { removeNodes } from "../../edits/remove.ts";
import type { Editor } from "../../main.tsx";
import { EditorPreviewGizmo } from "../preview/gizmo/gizmo.ts";
import { listWithoutEffect } from "./document.ts";
import { addAnimationGroupKey, addAnimationKey, addSoundKey, removeKey, takeCurrentValue, transformKey } from "./edits/keys.ts";
import { addPropertyTrack, addTrack, removeTrack } from "./edits/tracks.ts";
import { getCurve } from "./keys.ts";
import { CinematicSession } from "./session.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));
vi.mock("../../../project/progress.tsx", () => import("../../../../tests/support/progress.ts"));
// Callbacks for the next picture run as timers, since the test environment isn't relied on to draw
// anything. The cancelling counterpart must then clear timers, as the handle is one.
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));
vi.stubGlobal("cancelAnimationFrame", clearTimeout);

/**
 * Mock factories are moved above ordinary declarations, so the list has to be hoisted as well to
 * exist when the factory below refers to it.
 */
const alerts = vi.hoisted(() => [] as string[]);
// Only the alert is replaced; the other exports of the module stay as they are for the code that
// imports them.
vi.mock("../../../ui/dialog.tsx", async (importOriginal) => ({
	...(await importOriginal<object>()),
	showAlert: (title: string, text: string) => void alerts.push(`${title}: ${text}`),
}));

startWithSceneFolder();
// The undo steps are state of a module, so without this an undo in one test could reach steps of
// the test before it.
beforeEach(() => clearUndoRedo());

/**
 * Opening subscribes the session to the observables of the scene and of edits, and taking reads
 * the record. The clone keeps edits of the session out of the record, which tests open again or
 * compare with later.
 */
function openCinematic(editor: EditorWindow, record: PlainRecord): CinematicSession {
	const session = new CinematicSession(editor as unknown as Editor); // of which it uses viewport and console
	session.open();
	session.take(structuredClone(record));
	return session;
}

/** The engine's frames, each a sixtieth of a second. */
function run(scene: Scene, frames: number): void {
	// Animations advance by a fixed step per render instead of by the clock, so results don't
	// depend on how fast the test runs.
	scene.useConstantAnimationDeltaTime = true;
	for (let frame = 0; frame < frames; frame++) {
		scene.render();
		// Loops that are registered with the engine aren't part of rendering the scene, so they
		// are called by hand, after the frame they belong to.
		for (const loop of scene.getEngine().activeRenderLoops) {
			loop();
		}
	}
}

/**
 * Saves the scene before a cinematic exists, which gives the files to compare with. The animated
 * values can be read after the session is opened, because taking a record shows no frame yet: they
 * are still the scene's own.
 */
async function openHarbour() {
	const window = await createScene();
	const { editor, scene } = window;
	prepareForCinematic(editor);
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	// Ends the reading that the save has begun. Saves in these tests are followed by this call, as
	// a shown frame stays held back until then.
	tellSceneIsRead(editor);
	return { ...window, session: openCinematic(editor, harbour), saved: await readFolder(), rest: readAnimated(scene) };
}

test("who looks at an object hears in which cinematic it is shown", async () => {
	const { scene, session } = await openHarbour();
	const listNames = () => ["torch", "sphere", "sun"].map((id) => shownCinematic.findNameFor(scene.getNodeById(id)!));
	expect(listNames()).toEqual([null, null, null]);
	session.setCurrentTime(60);
	// The sun stays without a name while frame 60 is shown, so the answer depends on the object
	// and not just on a cinematic being shown.
	expect(listNames()).toEqual(["Harbour", "Harbour", null]);
	session.close();
	expect(listNames()).toEqual([null, null, null]);
});

test("a frame is a frame: sought from either side, played from anywhere, or rendered", async () => {
	const { scene, session } = await openHarbour();
	const frames = [0, 30, 59, 60, 99, 120, 149, 150, 151, 200, 230, 260, 300];
	const seek = (frame: number) => {
		session.setCurrentTime(frame);
		return readAnimated(scene);
	};
	// The first pass, sought forwards, gives the values that all later ways to reach a frame must
	// reproduce.
	const frameValues = new Map(frames.map((frame) => [frame, seek(frame)]));
	// All the frames must differ from one another; otherwise the comparisons below would also pass
	// for a scene that stands still.
	expect(new Set([...frameValues.values()].map((values) => JSON.stringify(values))).size).toBe(frames.length);
	for (const frame of frames.toReversed()) {
		expect(seek(frame), `sought backwards at ${frame}`).toEqual(frameValues.get(frame));
	}
	for (const start of [0, 100]) {
		session.setCurrentTime(start);
		session.play();
		// The first render after play shows the start itself, so the loop renders before it
		// compares and its counter is the frame on show. From 100, the listed frames below 100
		// don't come up.
		for (let frame = start; frame <= 300; frame++) {
			run(scene, 1);
			if (frames.includes(frame)) {
				expect(readAnimated(scene), `played from ${start} to ${frame}`).toEqual(frameValues.get(frame));
			}
		}
		session.stop();
		// Playback moves the shown time only. The current time stays at the start, and stop takes
		// scene and cursor back there.
		expect(session.currentTime).toBe(start);
	}
	session.preview.beginRendering(scene, 50);
	for (let frame = 50; frame <= 300; frame++) {
		run(scene, 1);
		if (frames.includes(frame)) {
			expect(readAnimated(scene), `rendered at ${frame}`).toEqual(frameValues.get(frame));
		}
	}
	session.preview.endRendering();
	// The cursor was left at 100 by the last playback, so ending a rendering that ran from 50 to
	// 300 must bring back frame 100. The scene is read before the seek on the right side is
	// carried out.
	expect(readAnimated(scene)).toEqual(seek(100));
	session.close();
});

test("who saves the scene while a video is drawn finds it at rest, and the video goes on", async () => {
	const { editor, scene, session, saved, rest } = await openHarbour();
	session.preview.beginRendering(scene, 0);
	// The first render shows frame 0, so 121 renders end at frame 120.
	run(scene, 121);
	const shown = readAnimated(scene);
	expect(shown).not.toEqual(rest);
	// Not awaited yet: the frame must be held back by the time the call returns its promise,
	// before the save does any work that takes longer.
	const saving = saveScene(editor, project(), scenePath());
	expect([session.preview.isHeldBack, readAnimated(scene)]).toEqual([true, rest]);
	expect(await saving).toBe(true);
	expect(await readFolder()).toEqual(saved);
	tellSceneIsRead(editor);
	// The moment of the video is the same as before the save, so no frame is skipped or drawn from
	// the resting scene.
	expect([session.preview.isHeldBack, readAnimated(scene)]).toEqual([false, shown]);
	session.preview.endRendering();
	expect(readAnimated(scene)).toEqual(rest);
	session.close();
});

test("a cinematic plays until its slowest group is through, as in a game", async () => {
	const { session } = await openHarbour();
	// At half speed, 60 frames take 120. One repeat means two passes, so 240 frames from frame 30
	// on end at 270.
	const slow = { type: "group", frame: 30, speed: 0.5, startFrame: 0, endFrame: 60, repeatCount: 1 };
	session.take({ ...harbour, tracks: [{ animationGroup: "Walk/run", animationGroups: [slow] }] });
	session.play();
	expect(session.playingUntil).toBe(270);
	session.close();
});

test("saves and exports read the scene as the user has left it, and the cinematic goes on", async () => {
	const { scene, session, rest } = await openHarbour();
	// Reads inside a callback, during which the scene has its own values; the shown frame is back
	// once the callback has returned.
	const readRest = () => readWithoutPreview(() => readAnimated(scene));
	session.setCurrentTime(120);
	const values = readAnimated(scene);
	expect(readRest()).toEqual(rest);
	expect(readAnimated(scene)).toEqual(values);
	session.play();
	run(scene, 30);
	const moment = readAnimated(scene);
	// The cursor stays at 120 while the shown time runs ahead. The precision of -1 allows a
	// difference of less than 5 frames from 30.
	expect(session.shownTime - session.currentTime).toBeCloseTo(30, -1);
	expect(readRest()).toEqual(rest);
	expect(readAnimated(scene)).toEqual(moment);
	session.stop();
	// Stop returns to frame 120, not to the moment at which the scene was read during playback.
	expect(readAnimated(scene)).toEqual(values);
	session.close();
	expect(readAnimated(scene)).toEqual(rest);
});

test("ten cinematics are played and scrubbed, and no file of the scene has changed", async () => {
	const { editor, scene, session, saved, rest } = await openHarbour();
	const wind = scene.getNodeById("wind") as SoundNode;
	// A real edit by the user, different from what was saved at the start. It has to survive the
	// ten rounds, although the cinematic changes the volume as well.
	wind.volume = 0.3;
	const save = async () => {
		expect(await saveScene(editor, project(), scenePath())).toBe(true);
		const folder = await readFolder();
		// The frame is there again after the save.
		tellSceneIsRead(editor);
		return folder;
	};
	const louder = await save();
	// Shows that the comparison does notice a change: the file of the sound differs, and no other.
	// Without this, the empty differences in the loop would prove little.
	expect(compare(saved, louder)).toEqual([expect.stringContaining("wind")]);
	let cinematic = session;
	for (let round = 0; round < 10; round++) {
		cinematic.setCurrentTime(250);
		cinematic.play();
		run(scene, 40);
		cinematic.stop();
		// Rounds 0 to 9 leave frames 0 to 270 on show, so each save happens at another frame.
		cinematic.setCurrentTime(round * 30);
		expect(wind.volume).not.toBe(0.3);
		expect(compare(louder, await save())).toEqual([]);
		expect(readAnimated(scene)).not.toEqual(rest);
		cinematic.close();
		expect([readAnimated(scene), wind.volume]).toEqual([rest, 0.3]);
		// A closed session has no scene any more and can't be used again, so each round ends by
		// opening a new one. The last of them is closed after the loop.
		cinematic = openCinematic(editor, harbour);
	}
	cinematic.close();
});

/** A door that a cinematic moves from x = 100 to 200 within 100 frames, and its hinge at x = 10. */
function openDoor() {
	const window = createSelectingEditor();
	const { scene, editor } = window;
	// The builder takes a name; the id is set as well, because the tracks refer to their node by
	// id.
	const createBox = (id: string) => Object.assign(MeshBuilder.CreateBox(id, { size: 2 }, scene), { id });
	const [door, hinge] = [createBox("door"), createBox("hinge")];
	door.position.set(5, 1, 1);
	hinge.position.set(10, 0, 0);
	// A tangent of 1 on x is the slope from 100 to 200 within 100 frames, so the curve is a
	// straight line: frame 50 gives 150 and frame 70 gives 170. The other two axes stay at 20.
	const key = (frame: number, x: number) => ({ type: "key", frame, value: [x, 20, 20], outTangent: [1, 0, 0], inTangent: [1, 0, 0] });
	const record = { tracks: [{ node: "door", propertyPath: "position", keyFrameAnimations: [key(0, 100), key(100, 200)] }] };
	return { ...window, door, hinge, record, session: openCinematic(editor, record) };
}

test("a new track shows in spite of the filter, which only stays if it lets the track through", () => {
	const { session, door } = openDoor();
	session.setView({ tracksFilter: "door" });
	// The track of the door matches the filter, so the filter is kept; the property track added
	// next doesn't match and clears it.
	addTrack(session, { node: door, keyFrameAnimations: [] });
	expect(session.view.tracksFilter).toBe("door");
	addPropertyTrack(session);
	expect(session.view.tracksFilter).toBe("");
	session.close();
});

test("edits while a frame is shown start from the values without the cinematic", () => {
	const { editor, scene, session, door, hinge } = openDoor();
	const positionOf = (node: TransformNode) => node.position.asArray().map((value) => Math.round(value * 1000) / 1000);
	session.setCurrentTime(50);
	pasteCopies(editor, [door], null, false);
	// The copy has the door's own place, while the door itself is still shown at frame 50.
	expect([positionOf(scene.meshes.at(-1)!), positionOf(door)]).toEqual([
		[5, 1, 1],
		[150, 20, 20],
	]);
	pasteCutNodes(editor, [door], hinge, true);
	session.close();
	// The door keeps its place in the world under the hinge at x = 10, so its own 5 becomes -5.
	// Had the shown 150 been taken, it would be 140.
	expect(positionOf(door)).toEqual([-5, 1, 1]);
	undo();
	expect([positionOf(door), door.parent]).toEqual([[5, 1, 1], null]);
	redo();
	expect(positionOf(door)).toEqual([-5, 1, 1]);
});

test("values that the user sets while a frame is shown are kept, and undo restores those without the cinematic", () => {
	const { editor, scene, record, session, door, hinge } = openDoor();
	const type = (value: number) => {
		// Read from the scene as an input field would do it, so while frame 50 is shown the step
		// is registered with 150 as its old value, not with 7.
		const oldValue = door.position.x;
		door.position.x = value;
		registerSimpleUndoRedo({ object: door, property: "position.x", oldValue, newValue: value });
	};
	type(7);
	session.setCurrentTime(50);
	type(60);
	session.setCurrentTime(70);
	expect(door.position.x).toBeCloseTo(170);
	undo();
	expect(door.position.asArray().map(Math.round)).toEqual([150, 20, 20]); // as the user saw it
	redo();
	session.close();
	// Only x was set by hand. The other axes return to 1, not to the 20 that was on show beside
	// it.
	expect(door.position.asArray()).toEqual([60, 1, 1]);
	undo();
	// The step was registered with 150, but without the cinematic it must lead back to 7, the
	// user's value underneath.
	expect(door.position.asArray()).toEqual([7, 1, 1]);
	undo();
	expect(door.position.asArray()).toEqual([5, 1, 1]);
	redo();
	redo();
	expect(door.position.asArray()).toEqual([60, 1, 1]);

	// An edit of something else while the cinematic plays.
	const again = openCinematic(editor, record);
	again.play();
	run(scene, 10);
	// The step concerns the hinge alone. Values that playback gives the door at this moment must
	// not be taken for the user's.
	registerSimpleUndoRedo({ object: hinge, property: "position.x", oldValue: 10, newValue: 11 });
	run(scene, 10);
	again.stop();
	again.close();
	expect(door.position.asArray()).toEqual([60, 1, 1]);
});

test("a cinematic moves the effects of the camera that the viewport looks through by now, and names those that it lacks", () => {
	const { editor, scene } = createSelectingEditor();
	const plain = scene.activeCamera;
	const key = (frame: number, value: number) => ({ type: "key", frame, value });
	const fade = { defaultRenderingPipeline: true, propertyPath: "imageProcessing.exposure", keyFrameAnimations: [key(0, 0), key(100, 4)] };
	const session = openCinematic(editor, { tracks: [fade] });
	// The camera has no such effect yet, so the track is left out of the playable ones but listed
	// by name, and it isn't lost.
	expect([session.cinematic.tracks, listWithoutEffect(session.document)]).toEqual([[], ["Default Rendering Pipeline: exposure"]]);

	scene.activeCamera = new FreeCamera("shot", Vector3.Zero(), scene);
	const imageProcessing = defaultPipeline.create(editor).imageProcessing!;
	const rest = imageProcessing.exposure;
	// The switch to the new camera wasn't announced through the observable. Play looks for missing
	// parts before anything else, and so finds the effect that exists by now.
	session.play();
	// 51 renders end at frame 50, halfway from 0 to 4, hence an exposure of about 2.
	run(scene, 51);
	expect([session.view.playing, imageProcessing.exposure]).toEqual([true, expect.closeTo(2, 1)]);
	session.stop();
	session.setCurrentTime(50);
	expect([imageProcessing.exposure, listWithoutEffect(session.document)]).toEqual([expect.closeTo(2), []]);

	scene.activeCamera = plain;
	// Now the switch is announced: the effect of the camera that was left gets its own exposure
	// back, and the track counts as lacking again.
	onCameraSwitchedObservable.notify();
	expect([imageProcessing.exposure, listWithoutEffect(session.document)]).toEqual([rest, ["Default Rendering Pipeline: exposure"]]);
	// The track is written in full although it can't be shown with this camera.
	expect(session.collect().tracks).toEqual([fade]);
	session.close();
});

test("undo goes past the steps of a cinematic that was closed since, or read anew", () => {
	const { editor, record, session, door } = openDoor();
	const { position } = door;
	registerSimpleUndoRedo({ object: position, property: "x", oldValue: 5, newValue: 6, executeRedo: true });
	addPropertyTrack(session);
	session.close();
	const again = openCinematic(editor, record);
	addPropertyTrack(again);
	// Taking a record ends the source of the earlier steps, just as closing does, since they refer
	// to tracks that have been replaced.
	again.take(structuredClone(record));
	addPropertyTrack(again);
	undo();
	// The first undo removes the track added last, whose source is still alive. The second passes
	// over the two steps whose sources are over and reaches the edit of x, from 6 to 5.
	expect([again.cinematic.tracks.length, position.x]).toEqual([1, 6]);
	undo();
	expect([again.cinematic.tracks.length, position.x]).toEqual([1, 5]);
	again.close();
});

test("a cinematic and an animation that is tried out follow each other, and neither leaves the other's moment in the scene", () => {
	const { scene, session, door } = openDoor();
	const swing = new Animation("swing", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT);
	// Both keys hold 70, so the value is the same at whatever moment of the group the scene is
	// read.
	swing.setKeys([0, 60].map((frame) => ({ frame, value: 70 })));
	const group = new AnimationGroup("Swing", scene);
	group.addTargetedAnimation(swing, door);
	session.setCurrentTime(50);
	previewAnimations([group]);
	run(scene, 2);
	expect(door.position.x).toBe(70);
	session.setCurrentTime(50);
	// Seeking stops the group and starts from the door's own values. Closing then gives 5, not the
	// 70 that the group had put there.
	expect([group.isPlaying, door.position.x]).toEqual([false, expect.closeTo(150)]);
	session.close();
	expect(door.position.asArray()).toEqual([5, 1, 1]);
});

test("a removed target, another cinematic, another scene and a game leave nothing of a cinematic behind, and it loses no key", () => {
	const { editor, scene, session, door, record, lines, select } = openDoor();
	// The written form of the untouched cinematic. It must come out the same while the target is
	// gone, while no scene is open, and in a scene that lacks the target.
	const written = JSON.stringify(session.collect());
	session.setCurrentTime(50);
	session.play();
	run(scene, 10);
	select(door);
	removeNodes(editor);
	expect([session.view.playing, scene.meshes.includes(door)]).toEqual([false, false]);
	session.setCurrentTime(20);
	// The target is removed from the scene, but its track is still written with all its keys.
	expect(JSON.stringify(session.collect())).toBe(written);
	undo();
	expect(scene.getNodeById("door")).toBe(door);
	session.setCurrentTime(20);
	expect(door.position.x).toBeCloseTo(120);

	const second = openCinematic(editor, record);
	second.play();
	// 31 renders end at frame 30, hence 130.
	run(scene, 31);
	expect(door.position.x).toBeCloseTo(130);
	// One cinematic takes the scene over from another: the playback of the second ends first, and
	// closing the second afterwards must not disturb the frame of the first.
	session.setCurrentTime(10);
	expect([second.view.playing, door.position.x]).toEqual([false, expect.closeTo(110)]);
	second.close();
	expect(door.position.x).toBeCloseTo(110);

	setActivity("preparing");
	session.play();
	expect(session.view.playing).toBe(false);
	setActivity("editing");

	onSceneClosingObservable.notify();
	// The session now holds its data as a record and reports no scene, while the door is back at
	// its own 5.
	expect([door.position.x, session.scene, JSON.stringify(session.collect())]).toEqual([5, null, written]);
	const elsewhere = createSelectingEditor();
	Object.assign(editor.layout.preview, { scene: elsewhere.scene });
	// Opening a scene makes the session read its record again, here in a scene without the door.
	// That leads to the warning in the console, not to a lost track.
	onSceneOpenedObservable.notify();
	session.setCurrentTime(50);
	expect(JSON.stringify(session.collect())).toBe(written);
	expect(lines.join()).toContain(`The target of "position" isn't in the scene.`);
	onSceneClosingObservable.notify();
	Object.assign(editor.layout.preview, { scene });
	onSceneOpenedObservable.notify();
	session.setCurrentTime(50);
	expect(door.position.x).toBeCloseTo(150);
	session.close();
	expect(door.position.x).toBe(5);
});

test("a cinematic goes on with what stands in the place of its objects, once the file of their model was read again", () => {
	const { scene, session, door } = openDoor();
	const createGroup = () => new AnimationGroup("Swing", scene);
	const group = createGroup();
	session.cinematic.tracks.push({ animationGroup: group, animationGroups: [] });
	door.dispose();
	group.dispose();
	// The new box has the id of the old one, and the new group the name, by which the cinematic
	// can find them in place of the disposed ones.
	const next = Object.assign(MeshBuilder.CreateBox("door", { size: 2 }, scene), { id: "door" });
	const nextGroup = createGroup();
	// The session looks for replacements when it hears of an edit, provided that nothing plays.
	onEditedObservable.notify({ isShown: false });
	session.setCurrentTime(50);
	expect([next.position.x, session.cinematic.tracks[1]!.animationGroup]).toEqual([expect.closeTo(150), nextGroup]);
	session.close();
	expect(next.position.x).toBe(0);
});

test("a shown frame comes back once a save and the export after it have both read the scene", () => {
	const { editor, scene, session, door } = openDoor();
	session.setCurrentTime(50);
	endPreviews(scene);
	endPreviews(scene);
	// Two readings have begun, so the first end isn't enough: the frame stays away until the
	// second is told. Otherwise the export would read the cinematic's values.
	tellSceneIsRead(editor);
	expect(door.position.x).toBe(5);
	tellSceneIsRead(editor);
	expect(door.position.x).toBeCloseTo(150);
	session.close();
});

test("impulses push one crate, all, or those that are near, and each rests where it stood", async () => {
	await startPhysics();
	const { editor, scene } = createSelectingEditor();
	const crates = [0, 300, 600].map((x, index) => {
		const crate = Object.assign(MeshBuilder.CreateBox(`crate ${index}`, { size: 20 }, scene), { id: `crate-${index}` });
		crate.position.x = x;
		createBody(crate, {
			shape: { type: PhysicsShapeType.BOX, density: 1 },
			body: { motionType: PhysicsMotionType.DYNAMIC },
			massProperties: { mass: 1 },
		} as never);
		return crate;
	});
	// Without a mesh, a radius of 0 pushes all crates. A radius of 350 around the origin reaches
	// those at 0 and 300 but not the one at 600. A mesh that isn't in the scene pushes none,
	// rather than all.
	for (const [data, pushed] of [
		[{ mesh: "crate-1", radius: 0 }, [1]],
		[{ radius: 0 }, [0, 1, 2]],
		[{ radius: 350 }, [0, 1]],
		[{ mesh: "gone", radius: 0 }, []],
	] as const) {
		const impulse = { type: "apply-impulse", force: [0, 0, 500], contactPoint: [0, 0, 0], ...data };
		const session = openCinematic(editor, { tracks: [{ keyFrameEvents: [{ type: "event", frame: 2, data: impulse }] }] });
		session.play();
		run(scene, 20);
		// The force points along z, so a crate counts as pushed once it has moved by more than 1
		// on that axis.
		expect(crates.flatMap(({ position }, index) => (Math.abs(position.z) > 1 ? [index] : []))).toEqual(pushed);
		session.stop();
		expect(crates.map(({ position }) => position.asArray())).toEqual([
			[0, 0, 0],
			[300, 0, 0],
			[600, 0, 0],
		]);
		// Places alone wouldn't be enough: a crate that kept its velocity would drift away after
		// the stop.
		expect(crates.map(({ physicsBody }) => physicsBody!.getLinearVelocity().length())).toEqual([0, 0, 0]);
		session.close();
	}
});

test("a sound gets its keys once it is loaded, with its own length", () => {
	const { editor, scene } = createSelectingEditor();
	const wind = new SoundNode("Wind", scene);
	const session = openCinematic(editor, { framesPerSecond: 25, tracks: [{ sound: wind.id, sounds: [] }] });
	const [track] = session.cinematic.tracks as [CinematicTrack];
	addSoundKey(session, track, 10);
	// Without a loaded sound there is no length to give the key, so the user gets an alert and the
	// track stays empty.
	expect([alerts, track.sounds]).toEqual([[expect.stringMatching(/^Can't add sound track: .* not ready yet/)], []]);
	Object.defineProperty(wind, "sound", { value: { buffer: { duration: 1.5 }, stop() {} } });
	addSoundKey(session, track, 10);
	// Frame 10.4 falls together with the key at 10, so no second one is added. The end of that key
	// is 1.5 seconds at 25 frames per second, 37.5.
	addSoundKey(session, track, 10.4);
	expect(track.sounds).toEqual([{ type: "sound", frame: 10, speed: 1, startFrame: 0, endFrame: 37.5 }]);
	session.close();
});

test("a group of another rate takes as long in a cinematic as by itself", () => {
	const { editor, scene, door } = openDoor();
	// The speed is the group's rate divided by the 60 frames per second of the cinematic, rounded
	// to three places: 24 / 60 = 0.4 and 25 / 60 = 0.417.
	for (const [rate, speed] of [
		[60, 1],
		[24, 0.4],
		[25, 0.417],
	] as const) {
		const group = new AnimationGroup(`${rate} a second`, scene);
		const turn = new Animation("turn", "rotation.y", rate, Animation.ANIMATIONTYPE_FLOAT);
		// The keys begin at 10 rather than 0, which shows that the range comes from the group's
		// own keys.
		turn.setKeys([10, 90].map((frame) => ({ frame, value: frame })));
		group.addTargetedAnimation(turn, door);
		const session = openCinematic(editor, { tracks: [{ animationGroup: group.name, animationGroups: [] }] });
		const [track] = session.cinematic.tracks as [CinematicTrack];
		addAnimationGroupKey(session, track, 30);
		expect(track.animationGroups).toEqual([{ type: "group", frame: 30, speed, startFrame: 10, endFrame: 90 }]);
		session.close();
	}
});

test("a key that becomes a cut, and one of its own again, keeps what a newer version says of it", () => {
	const { session } = openDoor();
	const key = session.cinematic.tracks[0]!.keyFrameAnimations![0]!;
	// A property beyond the usual ones of a key. Both halves of the cut must carry it, so that it
	// is still there when they become one key again.
	Object.assign(key, { ease: { in: 1 } });
	const before = structuredClone(session.collect());
	transformKey(session, key);
	expect(key).toMatchObject({ type: "cut", key1: { ease: { in: 1 } }, key2: { ease: { in: 1 } } });
	transformKey(session, key);
	expect(session.collect()).toEqual(before);
});

test("what is removed isn't edited any more, but a key that is only suggested is", () => {
	const { session } = openDoor();
	const [track] = session.cinematic.tracks;
	const key = track!.keyFrameAnimations![0]!;
	session.editKey({ track: track!, key });
	// A change drops the edited key if its track no longer lists it, so it must survive while it
	// is still there.
	session.change();
	expect(session.view.editedKey?.key).toBe(key);
	removeKey(session, track!, key);
	expect(session.view).toMatchObject({ editedKey: null, selectedTrack: track });
	removeTrack(session, track!);
	expect(session.view.selectedTrack).toBeNull();

	const music: CinematicTrack = { sounds: [{ type: "sound", frame: 0, startFrame: 0, endFrame: 60, speed: 1 }] };
	session.cinematic.tracks.push(music);
	// The second key of this curve isn't stored in the track but suggested by the curve. The check
	// for removed keys therefore has to look at curves too, or the fields would close at the next
	// change.
	session.editKey({ track: music, key: getCurve(music)!.keys[1]! });
	session.change();
	expect(session.view.editedKey).not.toBeNull();
});

test("fifty rounds leave no more than two", () => {
	const { scene, session, door } = openDoor();
	const count = () => {
		// Observers, animatables and render loops are what a forgotten cleanup would pile up from
		// round to round.
		const observers = [onEditedObservable, onUndoObservable, scene.onDisposeObservable, scene.onBeforeRenderObservable];
		return [
			scene.animationGroups.length,
			scene.animatables.length,
			scene.getEngine().activeRenderLoops.length,
			...observers.map((observable) => (observable as unknown as { _observers: unknown[] })._observers.length),
		];
	};
	const counts: number[][] = [];
	for (let round = 0; round < 50; round++) {
		session.setCurrentTime(round);
		session.play();
		run(scene, 3);
		session.stop();
		session.preview.beginRendering(scene, round);
		run(scene, 1);
		session.preview.endRendering();
		door.position.x++;
		session.change();
		counts.push(count());
	}
	// Compared with the second round, since things that are set up once and then stay may already
	// raise the count in the first.
	expect(counts.at(-1)).toEqual(counts[1]);
	session.close();
	expect(scene.animatables).toEqual([]);
});

/** The gizmo of the viewport, as far as the pointer drives it. */
function dragByGizmo(scene: Scene, editor: EditorWindow, node: TransformNode, move: () => void): void {
	vi.stubGlobal("window", new EventTarget());
	const gizmo = new EditorPreviewGizmo(scene, editor);
	Object.assign(editor.layout.preview, { gizmo });
	gizmo.setGizmoType("position");
	gizmo.setAttachedObject(node);
	// The drag is announced before and after the move, so that the gizmo can see the place at both
	// ends.
	gizmo.currentGizmo!.onDragStartObservable.notify(null as never);
	move();
	gizmo.currentGizmo!.onDragEndObservable.notify(null as never);
}

test("what the gizmo moves in a shown frame changes only that in the scene, and undo brings its own place back", () => {
	const { editor, scene, session, door } = openDoor();
	session.setCurrentTime(50);
	dragByGizmo(scene, editor, door, () => (door.position.x = 170));
	session.setCurrentTime(70);
	// Only x was dragged, so the scene takes over 170 for x and keeps its own 1 on the other axes,
	// not the shown 20.
	expect(readWithoutPreview(() => door.position.asArray())).toEqual([170, 1, 1]);
	undo();
	session.close();
	// Undo leads to the 5 of the scene, although the drag began at the shown 150.
	expect(door.position.asArray()).toEqual([5, 1, 1]);
});

// Three ways for a pose set by hand to become a key: an existing key takes it over, a new one is
// created at 50, or adding at 100 meets the key that is there.
test.each<[string, (session: CinematicSession, track: CinematicTrack) => void, number]>([
	["a key takes", (session, track) => takeCurrentValue(session, track, track.keyFrameAnimations![1] as CinematicKey), 100],
	["a new key takes", (session, track) => addAnimationKey(session, "key", track, 50), 50],
	["the key that is there takes", (session, track) => addAnimationKey(session, "key", track, 100), 100],
])("a pose that %s is the cinematic's, and the scene has its own back", (_, edit, frame) => {
	const { scene, editor, session, door } = openDoor();
	const readRest = () => readWithoutPreview(() => door.position.asArray());
	const [track] = session.cinematic.tracks as [CinematicTrack];
	session.setCurrentTime(frame);
	door.position.x = 300;
	registerSimpleUndoRedo({ object: door, property: "position.x", oldValue: 200, newValue: 300 });
	endPreviews(scene);
	// Until a key takes it, the pose belongs to the scene: readers find x = 300 beside the door's
	// own y and z.
	expect(door.position.asArray()).toEqual([300, 1, 1]);
	tellSceneIsRead(editor);
	expect(door.position.x).toBe(300);
	// Marks the pose as saved, so that the unsaved edit found below can only be that of the
	// cinematic.
	noteSavedState(getEditState());
	edit(session, track);
	expect([door.position.x, readRest(), hasUnsavedEdits()]).toEqual([300, [5, 1, 1], true]);
	// Leaves the frame and comes back, which shows that the 300 now comes from the key and isn't
	// just left over in the scene.
	session.setCurrentTime(0);
	session.setCurrentTime(frame);
	expect(door.position.x).toBe(300);
	undo();
	// Undoing the key hands the pose back to the scene, where the step that set it is still in
	// force.
	expect(readRest()).toEqual([300, 1, 1]);
	redo();
	session.close();
	expect(door.position.asArray()).toEqual([5, 1, 1]);
	// The pose itself: the step of the closed cinematic is passed over.
	undo();
	expect(door.position.asArray()).toEqual([5, 1, 1]);
});

test("a pose stays in the picture when keys are moved or removed, and a cinematic at its end plays from the beginning", () => {
	const { scene, session, door } = openDoor();
	const [track] = session.cinematic.tracks as [CinematicTrack];
	session.setCurrentTime(100);
	door.position.x = 300;
	removeKey(session, track, track.keyFrameAnimations![1]!);
	// The hand-set x stays in the picture, while y and z still come from the remaining key.
	expect(door.position.asArray()).toEqual([300, 20, 20]);
	undo();
	session.setCurrentTime(100);
	expect(door.position.x).toBe(200);
	// The cursor stands at the last frame, 100, and playback continues from the cursor only if
	// that is more than half a frame before the end. It starts at 0, and 11 renders end at frame
	// 10.
	session.play();
	run(scene, 11);
	expect(door.position.x).toBeCloseTo(110);
	session.stop();
	session.close();
});

test("whoever returns to a cinematic sees its frame again", () => {
	const { editor, record, session, door } = openDoor();
	const other = openCinematic(editor, record);
	// This session hasn't shown a frame yet, so coming to the front must leave the scene alone.
	other.comeToFront();
	expect(door.position.x).toBe(5);
	session.setCurrentTime(50);
	other.setCurrentTime(100);
	// The first session still has 50 as its current time and shows it again, in place of the
	// other's frame 100.
	session.comeToFront();
	expect([door.position.x, session.preview.isShown]).toEqual([expect.closeTo(150), true]);
	other.close();
	session.close();
	expect(door.position.x).toBe(5);
});

test("an imported door turns by its angles, and has its quaternion again afterwards, until the user turns it", () => {
	const { editor, session: former, door } = openDoor();
	former.close();
	const quaternion = new Vector3(0, 1, 0).toQuaternion();
	// While a node has a quaternion, the engine ignores its angles, so a track of angles has an
	// effect only if the quaternion gives way for as long as a frame is shown.
	door.rotationQuaternion = quaternion.clone();
	const session = openCinematic(editor, { tracks: [moving("door", "rotation", [0, 0, 0], [0, 2, 0])] });
	session.setCurrentTime(60);
	// The first element of the matrix is the cosine of the turn about y. The key says 2, whereas
	// the quaternion would give the cosine of 1.
	expect(door.getWorldMatrix().asArray()[0]).toBeCloseTo(Math.cos(2));
	session.leave();
	expect(door.rotationQuaternion?.asArray()).toEqual(quaternion.asArray());
	session.setCurrentTime(60);
	door.rotation.x = 0.5;
	registerSimpleUndoRedo({ object: door, property: "rotation.x", oldValue: 0, newValue: 0.5 });
	session.close();
	// Once the user has turned the door, angles take over for good: 0.5 about x as typed, and the
	// 1 about y that the quaternion stood for.
	expect([door.rotationQuaternion, ...door.rotation.asArray()]).toEqual([null, 0.5, expect.closeTo(1), 0]);
	undo();
	expect(door.rotationQuaternion?.asArray()).toEqual(quaternion.asArray());
});

/**
 * A constant, so it exists only once the module has got here. The test above may use it because
 * its body runs later.
 */
const moving = (node: string, propertyPath: string, from: unknown, to: unknown) => ({
	node,
	propertyPath,
	keyFrameAnimations: [
		{ type: "key", frame: 0, value: from },
		{ type: "key", frame: 60, value: to },
	],
});

test.each([
	["an orbiting camera", (scene: Scene) => new ArcRotateCamera("eye", 0.3, 1.1, 300, new Vector3(1, 2, 3), scene), ["alpha"]],
	[
		"an orbiting camera that changes its radius",
		(scene: Scene) => new ArcRotateCamera("eye", 0.3, 1.1, 300, Vector3.Zero(), scene),
		["radius"],
	],
	["an orbiting camera that keeps its place", (scene: Scene) => new ArcRotateCamera("eye", 0.3, 1.1, 300, Vector3.Zero(), scene), []],
	["a free camera", (scene: Scene) => new FreeCamera("eye", new Vector3(0, 50, -300), scene), ["position"]],
])("%s shows the same shot played and sought, and stands in the scene as before", (_, create, others) => {
	const { editor, scene } = createSelectingEditor();
	const camera = Object.assign(create(scene), { id: "eye" });
	// Compares the resulting matrix rather than single properties, as target, angles and radius
	// act together. Rounding removes tiny differences, and adding 0 turns -0 into 0, which the
	// comparison would tell apart.
	const read = () =>
		camera
			.getWorldMatrix()
			.asArray()
			.map((value) => Math.round(value * 1e6) / 1e6 + 0);
	const rest = JSON.stringify(camera.serialize());
	const values: Record<string, [unknown, unknown]> = {
		alpha: [-1.57, 0],
		radius: [100, 200],
		position: [
			[0, 0, -300],
			[300, 0, -300],
		],
	};
	const session = openCinematic(editor, {
		tracks: [moving("eye", "target", [0, 0, 0], [300, 0, 0]), ...others.map((path) => moving("eye", path, ...values[path]!))],
	});
	session.play();
	const played = [];
	// The first render shows frame 0, so 61 renders fill the list such that its index is the
	// frame.
	for (let frame = 0; frame <= 60; frame++) {
		run(scene, 1);
		played.push(read());
	}
	session.stop();
	// Frame 60 comes up twice, reached from the start and from 45, since the shot must not depend
	// on the frame shown before.
	for (const frame of [60, 10, 45, 60]) {
		session.setCurrentTime(frame);
		expect(read(), `${frame}`).toEqual(played[frame]);
		// With each sought frame on show, a reader must still find the camera exactly as it was
		// before the cinematic.
		expect(readWithoutPreview(() => JSON.stringify(camera.serialize()))).toBe(rest);
	}
	session.close();
	expect(JSON.stringify(camera.serialize())).toBe(rest);
});
