/*
 * Checks how camera flights become undo steps, on a scene without a display whose clock and frames
 * the tests advance by hand. A camera is boarded, which makes it active and gives it the recorder,
 * then pushed through its direction and rotation or through pointer events, and frames are run
 * until it rests. The tests then look at the undo stack, the unsaved state and the camera's place.
 * Flights end by time as well as by movement, so the number of frames run after a push matters.
 */
import { Animation, AnimationGroup, ArcRotateCamera, FreeCamera, NullEngine, Quaternion, Scene, type TargetCamera, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { Tween } from "../../tools/animation/tween.ts";
import { previewAnimations, stopAnimations } from "../../tools/scene/animation-preview.ts";
import { giveToLink } from "../../tools/scene/contents.ts";
import {
	clearUndoRedo,
	getEditState,
	hasUnsavedEdits,
	noteSavedState,
	redo,
	registerSimpleUndoRedo,
	stack,
	undo,
} from "../../tools/undoredo.ts";
import { focusObject } from "../layout/preview/cameras.ts";
import { EditorCamera } from "../nodes/camera.ts";
import { recordFlights } from "./flight.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let scene: Scene;
beforeEach(() => {
	// The recorder measures rest with performance.now, so only that is faked. Timers stay real,
	// and a test below can await setImmediate.
	vi.useFakeTimers({ toFake: ["performance"] });
	scene = new Scene(new NullEngine());
	scene.useConstantAnimationDeltaTime = true;
	// Tweens take their scene from this static property, so it has to be set anew for each test's
	// scene.
	Tween.Scene = scene;
	clearUndoRedo();
});

/**
 * One frame is about 16.7 ms, so 60 frames are a second, twice the 500 ms of rest that end a
 * flight.
 */
function run(frames: number): void {
	for (let frame = 0; frame < frames; frame++) {
		vi.advanceTimersByTime(1000 / 60);
		scene.render();
	}
}

function board<T extends TargetCamera>(camera: T): T {
	scene.activeCamera = camera;
	// The recorder is added before the controls are attached, so that it is attached together with
	// the inputs that steer.
	recordFlights(camera);
	camera.attachControl(true);
	return camera;
}

/** As keys and pointer do it, until the camera has come to rest. */
function fly(camera: TargetCamera): void {
	for (let frame = 0; frame < 60; frame++) {
		camera.cameraDirection.z += 10;
		camera.cameraRotation.y += 0.01;
		run(1);
	}
	// The push leaves inertia, and the recorder counts as steered while any is left. Two seconds
	// are enough for it to fade and for the 500 ms of rest to pass after that.
	run(120);
}

test("the wheel moves any camera through which the viewport looks", () => {
	for (const camera of [freeCamera(), orbitingCamera()]) {
		expect(board(camera).inputs.get("mousewheel")).toBeDefined();
	}
});

/**
 * These are functions because the scene exists only once beforeEach has run.
 */
const freeCamera = () => new FreeCamera("eye", new Vector3(1, 2, 3), scene);
const orbitingCamera = () => new ArcRotateCamera("orbit", 1, 1.2, 10, new Vector3(3, 2, 1), scene);

test.each<{ name: string; make: () => TargetCamera }>([
	{ name: "a free camera", make: freeCamera },
	{ name: "a free camera with a quaternion", make: () => Object.assign(freeCamera(), { rotationQuaternion: Quaternion.Identity() }) },
	{ name: "an orbiting camera", make: orbitingCamera },
])("each flight of $name is one step, from its beginning to rest", ({ make }) => {
	const camera = board(make());
	// Index 0 is the start, 1 the place after the first flight and 2 the place after the second;
	// the table of steps below refers to these.
	const places = [JSON.stringify(camera.serialize())];
	for (let flight = 1; flight <= 2; flight++) {
		fly(camera);
		expect(stack).toHaveLength(flight);
		places.push(JSON.stringify(camera.serialize()));
	}
	// If two places were equal, the undo checks below would pass without proving anything.
	expect(new Set(places).size).toBe(3);
	for (const [step, place] of [
		[undo, 1],
		[undo, 0],
		[redo, 1],
		[redo, 2],
		[undo, 1],
	] as const) {
		step();
		// A second of frames after each step shows that no inertia carries the camera away from
		// where the step put it.
		run(60);
		expect(JSON.stringify(camera.serialize())).toBe(places[place]);
	}
	// Going back and forth must not be recorded as new flights. Undone steps still count in the
	// stack's length.
	expect(stack).toHaveLength(2);
});

test("what was undone can be redone after a flight, which stays a step below it", () => {
	const camera = board(freeCamera());
	const edited = { size: 1 };
	const edit = (oldValue: number, newValue: number) =>
		registerSimpleUndoRedo({ object: edited, property: "size", oldValue, newValue, executeRedo: true });
	edit(1, 2);
	edit(2, 3);
	// The saved state is the one with size 3. The redo below brings that size back, but the flight
	// made in between still counts as unsaved.
	noteSavedState(getEditState());
	undo();
	fly(camera);
	const place = camera.position.asArray();
	redo();
	expect([edited.size, camera.position.asArray(), hasUnsavedEdits()]).toEqual([3, place, true]);
	// The steps come off in this order: the redone edit (3 to 2), the flight (back to 1, 2, 3),
	// then the first edit (2 to 1).
	for (const [size, position] of [
		[2, place],
		[2, [1, 2, 3]],
		[1, [1, 2, 3]],
	] as const) {
		undo();
		run(60);
		expect([edited.size, camera.position.asArray()]).toEqual([size, position]);
	}
});

test("a click that slips by two pixels doesn't turn the view", () => {
	// Unlike browsers, Node.js doesn't call those for the capture phase first.
	const capturing = new EventTarget();
	const others = new EventTarget();
	// Listeners for the capture phase are kept on a target of their own, so that send can serve
	// them first, as a browser would.
	const element = Object.assign(others, {
		addEventListener: (type: string, listener: EventListener, options: AddEventListenerOptions) =>
			EventTarget.prototype.addEventListener.call(options.capture ? capturing : others, type, listener, options),
		focus() {},
		style: {},
		setPointerCapture() {},
		getBoundingClientRect: () => ({
			left: 0,
			top: 0,
			width: scene.getEngine().getRenderWidth(),
			height: scene.getEngine().getRenderHeight(),
		}),
		ownerDocument: Object.assign(new EventTarget(), { activeElement: {}, defaultView: new EventTarget() }),
	});
	// This has to be set before the camera is boarded, because the inputs put their listeners on
	// this element.
	scene.getEngine().inputElement = element as unknown as HTMLElement;
	const camera = board(freeCamera());
	const send = (type: string, clientX: number) => {
		let isStopped = false;
		const stopImmediatePropagation = () => (isStopped = true);
		const values = { clientX, clientY: 0, pointerId: 1, button: 0, buttons: 1, movementX: 1, movementY: 0, stopImmediatePropagation };
		const event = Object.assign(new Event(type, { cancelable: true }), values);
		capturing.dispatchEvent(event);
		// If a capturing listener stopped the event, the camera's own inputs never see it; this is
		// how the recorder swallows a slip.
		isStopped || others.dispatchEvent(event);
	};
	// Two pixels still count as a click and leave the rotation at 0, so the second call starts
	// from an unturned camera; three pixels turn it.
	const turn = (pixels: number) => {
		send("pointerdown", 0);
		send("pointermove", pixels);
		send("pointerup", pixels);
		run(60);
		return camera.rotation.y !== 0;
	};
	expect([turn(2), turn(3)]).toEqual([false, true]);
});

test("a flight that goes on counts as unsaved, and is undone from where it is", () => {
	const camera = board(freeCamera());
	const steer = () => {
		camera.cameraDirection.z += 10;
		run(2);
	};
	steer();
	// The flight isn't on the stack until it ends, yet it already counts as unsaved.
	expect([hasUnsavedEdits(), stack]).toEqual([true, []]);
	noteSavedState(getEditState());
	expect(hasUnsavedEdits()).toBe(false);
	// Nothing steers in these frames: the inertia of the first push alone moves the camera away
	// from the saved state.
	run(5);
	expect(hasUnsavedEdits()).toBe(true);
	steer();
	// This undo comes in mid-flight, before any rest. The frames after each undo would show if the
	// camera drifted on.
	undo();
	run(30);
	undo();
	run(30);
	undo();
	run(30);
	expect(camera.position.asArray()).toEqual([1, 2, 3]);
});

test("who turns the view to an object makes a step, too", async () => {
	const camera = board(freeCamera());
	focusObject(scene, new FreeCamera("other", new Vector3(100, 0, 0), scene));
	// The recorder counts a camera as steered while a tween moves it, so the flight ends only 500
	// ms after the tween is gone.
	run(60);
	await new Promise(setImmediate); // the movement tells its end
	run(60);
	expect(stack).toHaveLength(1);
	undo();
	expect(camera.rotation.asArray()).toEqual([0, 0, 0]);
});

test("only the user's flights of the scene's own cameras count", () => {
	// Neither camera gets a recorder: recordFlights passes over the editor's own camera and those
	// given to a link.
	const linked = freeCamera();
	giveToLink([linked], {} as never);
	for (const camera of [new EditorCamera("camera", Vector3.Zero(), scene), linked]) {
		fly(board(camera));
	}
	const camera = board(freeCamera());
	// A script, or an agent.
	camera.position.x = 50;
	// Setting the position directly leaves the camera's direction at zero, so the recorder sees no
	// steering.
	run(60);
	const animation = new Animation("move", "position", 60, Animation.ANIMATIONTYPE_VECTOR3);
	animation.setKeys([
		{ frame: 0, value: Vector3.Zero() },
		{ frame: 60, value: new Vector3(0, 100, 0) },
	]);
	const group = new AnimationGroup("dolly", scene);
	group.addTargetedAnimation(animation, camera);
	// The push during the preview does count as steering. The recorder reads the camera without
	// the preview, though, and finds it at 50, 2, 3 both before and after, so no step is made.
	previewAnimations([group]);
	camera.cameraDirection.z += 10;
	run(60);
	stopAnimations(scene);
	run(60);
	expect(hasUnsavedEdits()).toBe(false);
	expect(camera.position.asArray()).toEqual([50, 2, 3]);
	// Typed into a field.
	registerSimpleUndoRedo({ object: camera, property: "position.x", oldValue: 50, newValue: 60, executeRedo: true });
	run(60);
	// The one step is the typed edit itself; the jump from 50 to 60 must not add a flight.
	expect(stack).toHaveLength(1);
});
