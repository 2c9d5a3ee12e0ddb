/*
 * Compares serialized cameras to show that edits of an orbit's target can be undone and redone
 * without rounding errors, even with another edit in between.
 */
import { ArcRotateCamera, NullEngine, Scene, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { getOrbit } from "./orbit-target.ts";

test("an orbiting camera whose target comes back stands as before to the last digit, also after other edits", () => {
	const camera = new ArcRotateCamera("eye", 1, 1, 300, new Vector3(0, 50, 0), new Scene(new NullEngine()));
	const first = camera.serialize();
	const { target } = getOrbit(camera);
	for (const x of [1, 12, 120]) {
		target.x = x;
	}
	const moved = camera.serialize();
	expect(moved.radius).toBeCloseTo(Math.hypot(...camera.position.subtract(new Vector3(120, 50, 0)).asArray()));
	camera.alpha = 2;
	expect(getOrbit(camera).target).not.toBe(target); // as a field drawn by then has it
	// With alpha back, the old target counts as current again, so its next write still starts from
	// the very first orbit.
	camera.alpha = moved.alpha;
	target.x = 0;
	expect(camera.serialize()).toEqual(first);
	target.x = 120;
	expect(camera.serialize()).toEqual(moved);
});
