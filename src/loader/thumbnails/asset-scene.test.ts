/*
 * Runs `lightAssetScene` on an engine without graphics and expects both halves of its result: the
 * parsed environment texture, and a hemispheric light as the scene's sole light.
 */
import { HemisphericLight, NullEngine, Scene } from "korvale";
import { expect, test } from "vitest";
import { lightAssetScene } from "./asset-scene.ts";

test("a material that surroundings don't light isn't black beside them", () => {
	const scene = new Scene(new NullEngine());
	lightAssetScene(scene, { customType: "KORVALE.CubeTexture", name: "sky.env", url: "sky.env" }, "/project/");
	expect(scene.environmentTexture).toBeTruthy();
	expect(scene.lights).toEqual([expect.any(HemisphericLight)]);
});
