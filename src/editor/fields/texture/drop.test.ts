import { NullEngine, Scene } from "korvale";
import { expect, test } from "vitest";
import { loadDroppedTexture } from "./drop.ts";

test("panoramas surround a scene, and are flat pictures where only those are taken", () => {
	const scene = new Scene(new NullEngine());
	const isCube = (path: string, acceptCubeTexture: boolean) => loadDroppedTexture(path, scene, { acceptCubeTexture })?.isCube;
	expect(["sky.hdr", "sky.exr", "sky.png"].map((path) => isCube(path, true))).toEqual([true, true, false]);
	expect(["sky.hdr", "sky.exr", "sky.png"].map((path) => isCube(path, false))).toEqual([undefined, false, false]);
});
