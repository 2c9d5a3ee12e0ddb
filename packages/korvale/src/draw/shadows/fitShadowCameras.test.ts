/*
 * Checks that fitting the cameras of a cascaded light leaves exactly one per tile, without drawing
 * anything.
 */
import { PerspectiveCamera } from "three/webgpu";
import { expect, test } from "vitest";
import { CascadedShadowGenerator, DirectionalLight, NullEngine, Scene, Vector3 } from "../../index.ts";
import { fitShadowCameras } from "./fitShadowCameras.ts";
import { LightShadow } from "./lightShadow.ts";

test("cascades that were taken away have no cameras: they would ask for another frame each time", () => {
	const sun = new DirectionalLight("sun", new Vector3(0, -1, 0), new Scene(new NullEngine()));
	const shadow = new LightShadow(new CascadedShadowGenerator(64, sun));
	const countCameras = (cascades: number) => {
		shadow.tiles = Array.from({ length: cascades }, () => ({ x: 0, y: 0, size: 64 }));
		fitShadowCameras(shadow, new PerspectiveCamera());
		return shadow.views.length;
	};
	// All three counts use the same `LightShadow`: 4 to 2 must drop cameras, and 2 to 3 must add
	// one.
	expect([4, 2, 3].map(countCameras)).toEqual([4, 2, 3]);
});
