/*
 * Sets up a canvas, a scene and one attached EditorCamera, and exports the functions with which a
 * test drives and reads them. All of them work on the same camera, so changes last from call to
 * call. No render loop is started here: frames are drawn when render is called.
 */
import { Engine, MeshBuilder, Scene, Vector3 } from "korvale";
import { EditorCamera } from "./camera.ts";

const canvas = document.createElement("canvas");
// In the top left corner, page coordinates are also canvas coordinates.
canvas.style.cssText = "position: fixed; inset: 0 auto auto 0; width: 640px; height: 480px";
document.body.append(canvas, document.createElement("input"));

const scene = new Scene(new Engine(canvas));
scene.getEngine().inputElement = canvas;
// The render height is independent of the size on the page. Panning divides by it, so 1000 keeps
// the expected distances simple.
scene.getEngine().setSize(1000, 1000);
const camera = new EditorCamera("camera", Vector3.Zero(), scene);
camera.attachControl(true);

export function showWall(distance: number) {
	MeshBuilder.CreatePlane("Wall", { size: 10000 }, scene).position.z = distance;
}

/**
 * Vectors become plain arrays, which can leave the page. While Shift is held, speed is the slow
 * one and savedSpeed the one that a save would store.
 */
export const state = () => ({
	position: camera.position.asArray(),
	rotation: camera.rotation.asArray(),
	speed: camera.speed,
	savedSpeed: camera.serialize().speed,
	keys: camera.keysUp,
	pan: camera.panSensitivityMultiplier,
	cursor: document.body.style.cursor,
	mouse: Object.keys(camera.inputs.attached),
	fields: Object.keys(camera),
});

/**
 * Without clearing cameraDirection, motion left from an earlier flight would move the camera again
 * in the next frame.
 */
export function restart() {
	camera.position.set(0, 0, 0);
	camera.rotation.set(0, 0, 0);
	camera.cameraDirection.set(0, 0, 0);
}

/**
 * Waiting for an animation frame after each one lets the browser deliver input in between.
 */
export async function render(frames: number) {
	for (let frame = 0; frame < frames; frame++) {
		scene.render();
		await new Promise(requestAnimationFrame);
	}
}

export function configure(preferences: unknown) {
	localStorage.setItem("editor-camera-controls", JSON.stringify(preferences));
	camera.configureFromPreferences();
}

/** Another window has stored its keys, and here the user changes the pan speed. */
export function changeBeside(preferences: object) {
	localStorage.setItem("editor-camera-controls", JSON.stringify(preferences));
	camera.panSensitivityMultiplier = 7;
	camera.saveToPreferences();
	return JSON.parse(localStorage.getItem("editor-camera-controls")!);
}

export const detach = () => camera.detachControl();
export const focusText = () => document.querySelector("input")!.focus();
/**
 * Only the event is simulated; keys that the test holds stay down.
 */
export const blurWindow = () => window.dispatchEvent(new Event("blur"));
