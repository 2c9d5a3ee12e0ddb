/*
 * Checks where a picture lies on the surface after `layInSlot` puts it into a material's slot and
 * after `loadUpsideDown` loads it again. Both work on real textures of an engine that draws
 * nothing, and the results are read from the texture's own fields.
 */
import { NullEngine, PBRMaterial, Scene, Texture } from "korvale";
import { expect, test } from "vitest";
import { layInSlot } from "./placement.ts";
import { loadUpsideDown } from "./upside-down.ts";

test.each([
	["albedoTexture", { vScale: -2, uScale: 3, coordinatesIndex: 1 }],
	["bumpTexture", { vScale: -2, uScale: 3, coordinatesIndex: 1 }],
	["lightmapTexture", { vScale: -1, uScale: 1, coordinatesIndex: 0 }],
	["reflectionTexture", { vScale: 1, uScale: 1, coordinatesIndex: 0 }],
])("a new picture in %s lies as the former one, or as the colours", (slot, expected) => {
	const scene = new Scene(new NullEngine());
	const material = new PBRMaterial("material", scene);
	material.albedoTexture = Object.assign(new Texture(null, scene), { vScale: -2, uScale: 3, coordinatesIndex: 1 });
	const texture = new Texture(null, scene);
	layInSlot(texture, material, slot);
	expect(texture).toMatchObject(expected);

	// A picture that was loaded the other way round looks the same.
	material.albedoTexture = Object.assign(new Texture(null, scene, { invertY: false }), { vScale: 2, uScale: 3, coordinatesIndex: 1 });
	// The former picture has `invertY` false and this one true, so `layLike` copies `vScale` 2 and
	// then mirrors it to -2. For the lightmap only the sign turns, from 1 to -1.
	const other = new Texture(null, scene);
	layInSlot(other, material, slot);
	expect(other).toMatchObject(expected);
});

test.each([
	["wood.png", { vScale: -1, invertY: true }],
	["wood.ktx2", { vScale: 1, invertY: false }],
])("%s is turned upside down together with its place, or not at all", (name, expected) => {
	const texture = new Texture(name, new Scene(new NullEngine()), { invertY: false });
	loadUpsideDown(texture, name);
	expect(texture).toMatchObject(expected);
});
