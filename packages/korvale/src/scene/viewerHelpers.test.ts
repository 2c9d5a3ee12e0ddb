/*
 * Builds scenes on a NullEngine and checks what the default camera, light and room do to them. The
 * index is imported for its side effects: loading it registers the functions that the scene looks
 * up by name.
 */
import { expect, test } from "vitest";
import type { ArcRotateCamera } from "../cameras/index.ts";
import { NullEngine } from "../engine/nullEngine.ts";
import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import { MeshBuilder } from "../meshes/index.ts";
import { Scene } from "./scene.ts";
import "../index.ts";

test.each([
	{ renderWidth: 400, renderHeight: 300 },
	{ renderWidth: 100, renderHeight: 300 },
])("the default camera shows all there is in a picture of $renderWidth × $renderHeight", (size) => {
	const scene = new Scene(new NullEngine(size));
	// Far apart and off the origin, so a camera aimed at the origin would miss some. The boxes
	// span about -320 to 520 in x and -20 to 920 in y.
	for (const [x, y] of [
		[-300, 0],
		[500, 20],
		[100, 900],
	] as const) {
		MeshBuilder.CreateSphere("part", { diameter: 40 }, scene).position.set(x, y, 7);
	}
	scene.createDefaultCameraAndLight();
	const camera = scene.activeCamera as ArcRotateCamera;
	// The distance is chosen once, so it has to fit from other sides too.
	for (const alpha of [0, 1, 2.5]) {
		camera.alpha = alpha;
		const pixels = camera.viewport.toPixels(size.renderWidth, size.renderHeight);
		for (const corner of scene.meshes.flatMap((mesh) => mesh.getBoundingInfo().boundingBox.vectorsWorld)) {
			const { x, y, z } = Vector3.Project(corner, new Matrix(), scene.getTransformMatrix(), pixels);
			expect(x > 0 && x < size.renderWidth && y > 0 && y < size.renderHeight && z > 0 && z < 1, `${[x, y, z]}`).toBe(true);
		}
	}
	expect(scene.lights).toHaveLength(1);
	expect(scene.cameras).toEqual([camera]);
});

test("the default room goes without a trace", () => {
	const scene = new Scene(new NullEngine());
	const box = MeshBuilder.CreateBox("box", { size: 10 }, scene);
	const environment = scene.createDefaultEnvironment();
	// The box ends at -5, and the ground lies slightly lower.
	expect(environment.ground.position.y).toBeLessThan(-5);
	expect(scene.meshes.length).toBeGreaterThan(1);
	environment.dispose();
	expect(scene.meshes).toEqual([box]);
	expect([scene.lights, scene.materials]).toEqual([[], []]);
});
