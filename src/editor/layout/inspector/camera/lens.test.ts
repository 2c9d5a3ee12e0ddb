/*
 * Checks the lens that stands in for a camera's field of view, and the cameras that the add
 * functions create. Everything runs on a NullEngine, so nothing is rendered. Focal lengths follow
 * from sensor / 2 / tan(fov / 2), with a sensor of 36 unless another is stored: a fov of π / 4
 * gives 18 / 0.4142 ≈ 43.456.
 */
import { FreeCamera, MeshBuilder, NullEngine, Scene, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { addArcRotateCamera, addFreeCamera, addUniversalCamera } from "../../../../kinds/camera.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { getLens } from "./lens.ts";

test("only an edit writes into the camera, and its undo takes that back", () => {
	const camera = new FreeCamera("camera", Vector3.Zero(), new Scene(new NullEngine()));
	camera.fov = Math.PI / 4;
	// JSON leaves out undefined values, so metadata whose two entries were reset to undefined
	// reads as if it had none.
	const describe = () => JSON.stringify([camera.fov, camera.metadata ?? {}]);
	const before = describe();
	const lens = getLens(camera);
	const seen = lens.focalLength;
	expect(seen).toBeCloseTo(43.456, 3);
	expect(describe()).toBe(before);

	lens.focalLength = 50;
	expect(camera.metadata).toMatchObject({ focalLength: 50, sensorSize: 36 });
	expect(camera.fov).toBeCloseTo(0.6911, 4);
	expect(getLens(camera)).toBe(lens);
	// Writing the first value back is what undo does. It restores the original fov itself, not one
	// computed from the focal length.
	lens.focalLength = seen;
	expect(describe()).toBe(before);

	camera.fov = 2 * Math.atan(0.5);
	expect(getLens(camera).focalLength).toBeCloseTo(36, 9);

	// As browsers round it.
	camera.fov = 2 * Math.atan(18 / 43) + Number.EPSILON;
	// The lens rounds to 12 digits, which removes the added epsilon; hence the exact comparison.
	expect(getLens(camera).focalLength).toBe(43);
});

test.each([addFreeCamera, addArcRotateCamera, addUniversalCamera])("a new camera has a focal length without a fraction", (add) => {
	const preview = { scene: new Scene(new NullEngine()) };
	expect(getLens(add({ layout: { preview } } as EditorWindow)).focalLength).toBe(43);
});

test("a new orbiting camera has the user's view, and turns about what is in the middle of it", () => {
	const scene = new Scene(new NullEngine());
	const camera = new FreeCamera("user", new Vector3(0, 0, -500), scene);
	const add = () => addArcRotateCamera({ layout: { preview: { scene, camera } } } as unknown as EditorWindow);
	expect(add().radius).toBeCloseTo(500);
	MeshBuilder.CreateBox("box", { size: 100 }, scene);
	const orbit = add();
	// The front of the box is at z = -50, which is 450 from the camera, and the target belongs
	// there.
	expect(orbit.radius).toBeCloseTo(450);
	expect(Vector3.Distance(orbit.position, camera.position)).toBeLessThan(1e-3);
	expect(Vector3.Distance(orbit.getTarget(), new Vector3(0, 0, -50))).toBeLessThan(1);
});

test("a new camera sees the whole world, and small things before it", () => {
	const scene = new Scene(new NullEngine());
	const camera = new FreeCamera("user", new Vector3(0, 0, -60), scene);
	const add = () => addFreeCamera({ layout: { preview: { scene, camera } } } as unknown as EditorWindow);
	expect(add()).toMatchObject({ minZ: 5, maxZ: 1_500_000 });
	MeshBuilder.CreateBox("watch", { size: 50 }, scene);
	// The front of this box is at z = -25, only 35 from the camera, and the near plane moves in
	// from 5 to 1.
	expect(add().minZ).toBe(1);
});
