/*
 * Drives one camera through its canvas and reads back what its controls did. `open` fills the
 * module's variables, which the other functions use, so it has to run first, and `close` disposes
 * the engine at the end. The camera's inputs only queue movement when events arrive, and a later
 * frame applies it. That is why frames have to be awaited between sending an event and calling
 * `read`.
 */
import { Engine } from "../engine/engine.ts";
import { Vector3 } from "../maths/vector3.ts";
import { Scene } from "../scene/scene.ts";
import { ArcRotateCamera } from "./arcRotateCamera.ts";
import { FreeCamera } from "./freeCamera.ts";
import type { TargetCamera } from "./targetCamera.ts";

let engine: Engine;
let scene: Scene;
let camera: TargetCamera;
let canvas: HTMLCanvasElement;
let taps = 0;
let pageReleases = 0;

/** A visible canvas that takes the input while the scene is rendered on another one. */
export function open(kind: "free" | "orbit") {
	document.body.innerHTML = '<canvas style="width:400px;height:300px"></canvas><input>';
	canvas = document.querySelector("canvas")!;
	engine = new Engine(document.createElement("canvas"));
	engine.inputElement = canvas;
	scene = new Scene(engine);
	scene.pickOnPointerUp = false;
	taps = pageReleases = 0;
	camera =
		kind === "free"
			? new FreeCamera("camera", Vector3.Zero(), scene)
			: new ArcRotateCamera("camera", -Math.PI / 2, Math.PI / 2, 100, Vector3.Zero(), scene);
	// Without inertia, `TargetCamera.checkInputs` keeps nothing back for later frames, so a queued
	// movement is applied whole in one frame.
	camera.inertia = 0;
	camera.attachControl(true);
	camera.attachControl(true);
	canvas.addEventListener("pointerup", () => pageReleases++);
	scene.onPointerTapObservable.add(() => taps++);
	engine.registerView(canvas);
	engine.runRenderLoop(() => scene.render());
}

export function read() {
	return {
		position: camera.position.asArray(),
		rotation: camera.rotation.asArray(),
		pointer: [scene.pointerX, scene.pointerY],
		taps,
		pageReleases,
	};
}

export function changeKeys(key: string) {
	// Key codes are compared with those of upper-case characters, so a letter must be passed as
	// "W" (87); "w" would give 119, which isn't the code of that key.
	(camera as FreeCamera).keysUp = [key.charCodeAt(0)];
}

export function detachInput(name: string) {
	camera.inputs.detachInput(camera.inputs.get(name)!);
}

export function detach() {
	camera.detachControl();
}

export function stopTaps() {
	scene.onPointerTapObservable.add(({ event }) => event.stopImmediatePropagation());
}

/** Waits until so many more frames were drawn; a busy machine takes its time. */
export async function draw(count: number) {
	for (let drawn = 0; drawn < count; drawn++) {
		await new Promise((resolve) => scene.onAfterRenderObservable.addOnce(resolve));
	}
}

/** What a program sends that plays the game: untrusted events with a pointer that doesn't exist. */
export async function sendMadeUpEvents() {
	const common = { bubbles: true, cancelable: true, pointerId: 1, pointerType: "mouse", clientX: 200, clientY: 150 };
	canvas.dispatchEvent(new PointerEvent("pointerdown", { ...common, buttons: 1 }));
	// The position is still that of the press, so DragTracker takes `movementX` instead. At a free
	// camera's default sensibility of 1000, this gives 100 * 4 / 1000 = 0.4 radians of yaw.
	canvas.dispatchEvent(new PointerEvent("pointermove", { ...common, buttons: 1, movementX: 100, movementY: 0 }));
	canvas.dispatchEvent(new PointerEvent("pointerup", common));
	const key = { bubbles: true, cancelable: true, key: "ArrowUp", code: "ArrowUp", keyCode: 38, which: 38 };
	canvas.dispatchEvent(new KeyboardEvent("keydown", key));
	// Held keys are polled once per frame, so the key must stay down while frames are drawn; an
	// immediate keyup would leave no movement.
	await draw(2);
	canvas.dispatchEvent(new KeyboardEvent("keyup", key));
	await draw(1);
}

/** A view of fixed size, shown whole within the canvas. */
export async function letterbox(width: number, height: number) {
	canvas.style.objectFit = "contain";
	engine.views[0]!.customResize = () => engine.setSize(width, height);
	await new Promise((resolve) => scene.onAfterRenderObservable.addOnce(resolve));
}

export function close() {
	engine.dispose();
}
