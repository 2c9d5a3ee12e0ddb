/*
 * Places a camera around boxes centred on the origin and checks where getCameraFocusPositionFor
 * would put it, using an engine that draws nothing.
 */
import { FreeCamera, NullEngine, Scene, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { getCameraFocusPositionFor } from "./focus.ts";

const box = { minimum: new Vector3(-50, -50, -50), maximum: new Vector3(50, 50, 50) };

// The last column is the direction from the target to the camera. In the second case the height
// -30 is mirrored to 30, and (0, 30, -40) divided by its length 50 gives (0, 0.6, -0.8).
test.each([
	["from where it stands", new Vector3(0, 0, -900), new Vector3(0, 0, -1)],
	["from above, when it stands below the ground", new Vector3(0, -30, -40), new Vector3(0, 0.6, -0.8)],
	["backwards, when it stands in the middle", new Vector3(0, 0, 0), new Vector3(0, 0, -1)],
])("a camera steps back to show a box whole, %s", (_case, place, side) => {
	// The picture is twice as wide as high, so the height of the cube decides the distance, not
	// its width.
	const camera = new FreeCamera("camera", place, new Scene(new NullEngine({ renderWidth: 200, renderHeight: 100 })));
	const position = getCameraFocusPositionFor(Vector3.Zero(), camera, box);
	// Twice the distance at which it just fits, and a quarter of its height higher.
	const distance = (50 / Math.tan(camera.fov / 2)) * 2;
	for (const [at, value] of side
		.scale(distance)
		.add(new Vector3(0, 25, 0))
		.asArray()
		.entries()) {
		expect(position.asArray()[at]).toBeCloseTo(value);
	}
});

test("small and long things lie in front of the camera, where they are drawn", () => {
	const camera = new FreeCamera("camera", new Vector3(0, 0, -900), new Scene(new NullEngine({ renderWidth: 200, renderHeight: 100 })));
	for (const corner of [new Vector3(0.1, 0.1, 0.1), new Vector3(1, 1, 500)]) {
		const position = getCameraFocusPositionFor(Vector3.Zero(), camera, { minimum: corner.scale(-1), maximum: corner });
		// The near face of the box lies at -corner.z and the camera at a smaller z, so this
		// difference is the gap between them.
		expect(-corner.z - position.z).toBeGreaterThanOrEqual(camera.minZ);
	}
});
