/*
 * Makes random edits to a cinematic and its scene, and checks that undo and redo lead back to
 * exactly the states that were there before. Each seed opens a new session in one shared scene and
 * keeps a list of states, read as text, with an index for the present one. An edit that puts a
 * step on the undo stack adds a state, and one that doesn't must leave the present state as it
 * was. At the end everything is undone and the session closed, after which the scene must be as it
 * was before the first seed.
 */
import type { Node, Scene, TransformNode } from "korvale";
import { type CinematicTrack, getCinematicValues } from "korvale-editor-tools";
import { expect, test, vi } from "vitest";
import { harbour, prepareForCinematic } from "../../../../tests/support/cinematic.ts";
import { buildEveryKind } from "../../../../tests/support/every-kind.ts";
import { createRandom, editAtRandom, getSceneNodes, type Random } from "../../../../tests/support/random-edits.ts";
import { createSelectingEditor, type SelectingEditor } from "../../../../tests/support/selecting-editor.ts";
import { isArcRotateCamera, isEditorCamera } from "../../../tools/guards/nodes.ts";
import { onCameraSwitchedObservable } from "../../../tools/observables.ts";
import { previewAnimations, readWithoutPreview, stopAnimations } from "../../../tools/scene/animation-preview.ts";
import { clearUndoRedo, endGesture, getNextStep, redo, registerSimpleUndoRedo, stack, undo } from "../../../tools/undoredo.ts";
import { recordFlights, steerView } from "../../edits/flight.ts";
import type { Editor } from "../../main.tsx";
import { getEditableProperties, getEditablePropertyValue, setEditablePropertyValue } from "./curves/geometry.ts";
import { CurveDrag, KeysMove } from "./edits/drags.ts";
import { addAnimationGroupKey, addAnimationKey, addEventKey, removeKey, takeCurrentValue, transformKey } from "./edits/keys.ts";
import { addPropertyTrack, removeTrack, setTrackProperty, setTrackTarget } from "./edits/tracks.ts";
import { getCurve, getKeyFrame, getTimelineKeys, setKeyFrame } from "./keys.ts";
import { CinematicSession } from "./session.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

// Few, so that keys often meet on one of them.
const frames = [0, 30, 60, 100, 150, 200, 250];

interface Work {
	session: CinematicSession;
	window: SelectingEditor;
	scene: Scene;
	track: CinematicTrack;
	random: Random;
}

function dragPoint({ session, track, random }: Work): void {
	const keys = getCurve(track)?.keys ?? [];
	// A curve with fewer than two keys is left out. Offered keys come as a pair, so a drag can
	// also begin on keys that aren't part of the cinematic yet.
	const key = keys.length > 1 ? random.pick(keys) : undefined;
	const channel = key && random.pick(getEditableProperties(random.pick(getCinematicValues(key)), "value"));
	if (!key || !channel) {
		return;
	}
	// Each call remembers the frame and value of that moment, and the function it returns puts
	// them back.
	const capture = () => {
		const [frame, value] = [getKeyFrame(key), getEditablePropertyValue(channel)];
		return () => {
			setKeyFrame(key, frame);
			setEditablePropertyValue(channel, value);
		};
	};
	const drag = new CurveDrag(session, track, capture);
	// The key is changed directly, as a pointer would do it, and the drag is told afterwards.
	setKeyFrame(key, random.pick(frames));
	setEditablePropertyValue(channel, 0.75);
	drag.follow();
	// A cancelled drag that adds no step has to leave the state as it was, which the check after
	// each edit finds out.
	random.chance(0.8) ? drag.finish() : drag.cancel();
}

/**
 * The names are what the test picks from and what a failure lists. An edit may do nothing if the
 * chosen track doesn't suit it.
 */
const edits: Record<string, (work: Work) => unknown> = {
	addTrack: ({ session }) => addPropertyTrack(session, { defaultRenderingPipeline: true, propertyPath: "imageProcessing.contrast" }),
	removeTrack: ({ session, track }) => removeTrack(session, track),
	chooseTarget({ session, scene, track, random }) {
		const node = scene.getNodeById(random.pick(["sphere", "torch", "camera-1"]));
		return node && track.keyFrameAnimations && setTrackTarget(session, track, node);
	},
	chooseProperty({ session, track, random }) {
		const path = random.pick(["position", "position.x"]);
		// Only a target with a position can take either path, and choosing the present path again
		// would change nothing.
		if ((track.node as TransformNode | undefined)?.position && path !== track.propertyPath) {
			setTrackProperty(session, track, track.node!, path);
		}
	},
	addKey: ({ session, track, random }) => addAnimationKey(session, random.pick(["key", "cut"]), track, random.pick(frames)),
	addEvent: ({ session, track, random }) => addEventKey(session, track, random.pick(frames)),
	addGroup: ({ session, track, random }) => addAnimationGroupKey(session, track, random.pick(frames)),
	removeKey({ session, track, random }) {
		// The curve's keys add those of volume and weight, which aren't on the timeline. Some of
		// them may only be offered.
		const key = random.pick([...getTimelineKeys(track), ...(getCurve(track)?.keys ?? [])]);
		return key && removeKey(session, track, key);
	},
	transformKey({ session, track, random }) {
		const key = random.pick(track.keyFrameAnimations ?? []);
		return key && transformKey(session, key);
	},
	takeValue({ session, track, random }) {
		const key = random.pick(track.keyFrameAnimations ?? []);
		return key && takeCurrentValue(session, track, getCinematicValues(key)[0]!);
	},
	moveKeys({ session, track, random }) {
		const key = random.pick(getTimelineKeys(track));
		if (key) {
			const move = new KeysMove(session, key, random.chance());
			// A key on frame 60 would go to -40, so moves also run into the start of the timeline.
			move.move(random.pick([-100, -50, 50]));
			random.chance(0.8) ? move.finish() : move.cancel();
		}
	},
	dragPoint,
	/** On whatever the cinematic shows at the moment. */
	typeInTheInspector({ scene, random }) {
		const object = scene.getNodeById(random.pick(["sphere", "camera-1"])) as (Node & TransformNode) | null;
		if (object) {
			// While a frame is shown, this is the cinematic's value and not the user's, so the
			// step is recorded relative to what the preview has set.
			const { x } = object.position;
			object.position.x += 7;
			registerSimpleUndoRedo({ object, property: "position.x", oldValue: x, newValue: x + 7 });
		}
	},
	editScene({ window, random }) {
		// Orbit cameras place themselves anew when they are drawn.
		const nodes = getSceneNodes(window.editor).filter((node) => !isEditorCamera(node) && !isArcRotateCamera(node));
		editAtRandom(window, nodes, random);
	},
	// From here on, the entries are about what is shown. Where they add no step, the check expects
	// the state from before, so previewed values that got into the user's would fail it.
	tryAnimation: ({ scene }) => scene.animationGroups[0] && previewAnimations([scene.animationGroups[0]]),
	stopAnimation: ({ scene }) => stopAnimations(scene),
	drawFrame: ({ scene }) => scene.render(),
	scrub: ({ session, random }) => session.setCurrentTime(random.pick(frames)),
	leave: ({ session }) => session.leave(),
};

/** The editor's own lacks the effect that a track animates. */
function switchCamera({ window: { editor, scene } }: Pick<Work, "window">): void {
	const { camera } = editor.layout.preview;
	scene.activeCamera = scene.activeCamera === camera ? scene.getCameraById("camera-1") : (camera ?? null);
	// The camera was set on the scene directly, so the editor's listeners are told here.
	onCameraSwitchedObservable.notify();
}

/** A flight leaves alone what can be redone, which then leads to states that were never there. */
function flyCamera({ scene }: Pick<Work, "scene">): void {
	const camera = scene.getCameraById("camera-1");
	if (camera && !getNextStep("redo")) {
		// Recording has to begin before the camera moves, and the end of the gesture closes the
		// flight.
		recordFlights(camera);
		steerView(camera);
		camera.position.z += 5;
		endGesture();
	}
}

/** Whatever the order of the tracks. */
const collectAnyOrder = (session: CinematicSession): string[] =>
	session
		.collect()
		.tracks.map((track: object) => JSON.stringify(track))
		.sort();

/**
 * Four decimals, so that 0.30000000000000004 and 0.3 count as equal. Adding 0 turns -0 into 0.
 */
const round = (value: number) => Math.round(value * 10_000) / 10_000 + 0;
const transformProperties = ["position", "rotation", "rotationQuaternion", "scaling"] as const;

/** What cinematics, animations and edits change of the scene. */
function readScene({ editor }: SelectingEditor): string {
	// What a node lacks is undefined here, which JSON writes as null, so each value keeps its
	// place in the list.
	const describe = (node: Node) => [
		node.id,
		node.parent?.id,
		node.isEnabled(false),
		...transformProperties.map((name) => (node as Partial<TransformNode>)[name]?.asArray().map(round)),
	];
	return JSON.stringify(getSceneNodes(editor).map(describe));
}

// The first row also compares the order of the tracks. The second adds edits of the camera and
// sorts the tracks before it compares them.
test.each<[string, number, typeof edits, (session: CinematicSession) => unknown]>([
	["just what was there", 80, edits, (session: CinematicSession) => session.collect()],
	["all keys, also of an effect that comes and goes with the camera", 40, { ...edits, switchCamera, flyCamera }, collectAnyOrder],
])("whatever is done to a cinematic and its scene, each undo and redo brings back %s", async (_, seeds, edits, collect) => {
	const window = createSelectingEditor();
	const { editor, scene } = window;
	await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
	prepareForCinematic(editor);
	// Read before a session is opened, as the measure for the scene after each seed.
	const rest = readScene(window);
	for (let seed = 1; seed <= seeds; seed++) {
		// The steps of the seed before belong to a session that is closed.
		clearUndoRedo();
		// Toggles the camera before the session opens, which the edits can't do, as they run while
		// it is open.
		if (edits["switchCamera"] && seed % 2 === 0) {
			switchCamera({ window });
		}
		const session = new CinematicSession(editor as unknown as Editor); // of which it uses viewport and console
		session.open();
		// A copy, so that the edits of one seed don't reach the next.
		session.take(structuredClone(harbour));
		// The same seed gives the same edits again, so the number in a failure's message is enough
		// to repeat it.
		const random = createRandom(seed * 7919);
		// The cinematic's data and the user's values in the scene, without the frame that is
		// shown.
		const read = () => `${JSON.stringify(collect(session))}\n${readWithoutPreview(() => readScene(window))}`;
		const states = [read()];
		const done: string[] = [];
		let present = 0;
		const check = (what: string) => {
			done.push(what);
			expect(read(), `${seed}: ${done.join(", ")}`).toBe(states[present]);
		};
		const takeBack = () => {
			undo();
			present--;
			check("undo");
		};
		for (let step = 0; step < 40; step++) {
			// While both are possible, a step is an undo in 20% of cases, a redo in 16% and an
			// edit in 64%.
			if (random.chance(0.2) && present > 0) {
				takeBack();
			} else if (random.chance(0.2) && present < states.length - 1) {
				redo();
				present++;
				check("redo");
			} else if (session.cinematic.tracks.length > 0) {
				// Edits need a track to work on. Once the last one is removed, only undo and redo
				// go on.
				const name = random.pick(Object.keys(edits));
				const last = stack.at(-1);
				edits[name]!({ session, window, scene, track: random.pick(session.cinematic.tracks), random });
				if (stack.at(-1) !== last) {
					// Drops the states that could have been redone. With five states and the third
					// one present, the fourth and fifth make way for the new one.
					states.splice(++present, Number.POSITIVE_INFINITY, read());
				}
				// After a recorded edit this reads the state a second time, so reading it must not
				// change it either.
				check(name);
			}
		}
		while (present > 0) {
			takeBack();
		}
		session.close();
		stopAnimations(scene);
		// Read with the preview included, so that a frame left in the scene would be noticed.
		expect(readScene(window), `${seed}, closed`).toBe(rest);
	}
});
