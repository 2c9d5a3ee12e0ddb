/*
 * Checks the size, projection, camera and ground helpers with a `NullEngine`, which draws nothing,
 * so no graphics device is needed. The render size passed to the engine fixes the pixel values
 * that the projections are compared with.
 */
import { FreeCamera, type GroundMesh, MeshBuilder, NullEngine, Scene, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { smoothGroundGeometry } from "../../editor/layout/inspector/mesh/geometry/build-ground.ts";
import { getCameraFocusPositionFor } from "../camera/focus.ts";
import { getPowerOfTwoSizesUntil, getPowerOfTwoUntil } from "./power-of-two.ts";
import { projectVectorOnScreen } from "./projection.ts";

test("powers of two", () => {
	expect(getPowerOfTwoSizesUntil(4096, 256)).toEqual([256, 512, 1024, 2048, 4096]);
	// The defaults run from 1 to 4096, which is 2 to the power of 0 up to 12.
	expect(getPowerOfTwoSizesUntil()).toHaveLength(13);
	// For 0.5 even the first size, 1, is too large, so the list is empty and the result 0. `map`
	// also passes an index, which is harmless only because the function takes a single parameter.
	expect([0.5, 1, 1000, 1024, 4095].map(getPowerOfTwoUntil)).toEqual([0, 1, 512, 1024, 2048]);
});

test("a point of the world is found on the page, at every resolution", () => {
	const engine = new NullEngine({ renderWidth: 800, renderHeight: 400 });
	const scene = new Scene(engine);
	// Without an active camera the result is the zero vector.
	expect(projectVectorOnScreen(Vector3.Zero(), scene).asArray()).toEqual([0, 0]);
	new FreeCamera("Camera", new Vector3(0, 0, -10), scene);
	expect(projectVectorOnScreen(Vector3.Zero(), scene).asArray()).toEqual([400, 200]);
	// Page coordinates grow downwards, so a higher point has a smaller y.
	expect(projectVectorOnScreen(new Vector3(0, 1, 0), scene).y).toBeLessThan(200);
	engine.hardwareScalingLevel = 0.5;
	// The projected centre (400, 200) is multiplied by the scaling level 0.5.
	expect(projectVectorOnScreen(Vector3.Zero(), scene).asArray()).toEqual([200, 100]);
});

test("the camera finds a place from which a box is seen whole, above the ground", () => {
	const scene = new Scene(new NullEngine({ renderWidth: 400, renderHeight: 400 }));
	// Starts below the ground, so that merely keeping the direction of view would not do.
	const camera = new FreeCamera("Camera", new Vector3(0, -300, -400), scene);
	const box = { minimum: new Vector3(-50, -50, -50), maximum: new Vector3(50, 50, 50) };
	const position = getCameraFocusPositionFor(Vector3.Zero(), camera, box);
	expect(position.y).toBeGreaterThan(0);
	camera.position = position;
	camera.target = Vector3.Zero();
	for (const corner of [box.minimum, box.maximum]) {
		const { x, y } = projectVectorOnScreen(corner, scene);
		// The smallest distance to the four edges; it is positive only when the corner lies inside
		// the viewport.
		expect(Math.min(x, y, 400 - x, 400 - y)).toBeGreaterThan(0);
	}
});

test("a single peak is spread evenly over its neighbours", () => {
	const scene = new Scene(new NullEngine());
	const ground = MeshBuilder.CreateGround("Ground", { width: 4, height: 4, subdivisions: 4 }, scene) as GroundMesh;
	const positions = ground.getVerticesData("position")!;
	// Four subdivisions make five vertices a row, with three numbers each; the 1 picks the height.
	// The peak at (2, 2) is thus at index 37.
	const at = (column: number, row: number) => (row * 5 + column) * 3 + 1;
	positions[at(2, 2)] = 16;
	smoothGroundGeometry({ ground, subdivisions: 4, smoothFactor: 1, positions });
	// In place: what was visited before counts with its new height.
	expect([at(2, 1), at(1, 2), at(3, 2), at(2, 3), at(0, 0), at(4, 2)].map((index) => positions[index]! > 0)).toEqual([
		true,
		true,
		true,
		true,
		false,
		false,
	]);
	expect(positions[at(2, 1)]).toBe(positions[at(1, 2)]! - positions[at(1, 1)]! / 4);
});
