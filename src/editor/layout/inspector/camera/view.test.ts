/*
 * Checks that writing back a camera's first view also clears the bounds that orthographic mode has
 * filled in.
 */
import { Camera, FreeCamera, NullEngine, Scene, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { CameraView } from "./view.ts";

test("a camera that has never been orthographic loses the bounds again when undo brings back its first view", () => {
	const camera = new FreeCamera("eye", Vector3.Zero(), new Scene(new NullEngine()));
	const written = camera.serialize();
	const field = new CameraView(camera);
	// The getter returns a copy, so this keeps the unset bounds while those of the camera get
	// filled.
	const first = field.view;
	field.view = field.withMode(Camera.ORTHOGRAPHIC_CAMERA);
	expect(camera.mode).toBe(Camera.ORTHOGRAPHIC_CAMERA);
	expect(camera.orthoRight).toBeGreaterThan(0);
	field.view = first;
	expect(camera.serialize()).toEqual(written);
});
