/*
 * Checks which images a material's property list asks for and what PBR material comes out of it.
 * `parse` runs both steps as a loader would: it lists the names, supplies an image for each and
 * builds the material, so no picture counts as missing.
 */
import { NullEngine, type PBRMaterial, Scene } from "korvale";
import { expect, test } from "vitest";
import type { ConvertedMaterial } from "../model-converter/model.ts";
import { listImageNames, parseMaterial } from "./build-material.ts";

const scene = new Scene(new NullEngine());
const property = (key: string, value: unknown, semantic = 0) => ({ key, semantic, value });
const color = property("$clr.diffuse", [0.588, 0.588, 0.588]);
const picture = property("$tex.file", "colours.png", 1);

function parse(properties: ConvertedMaterial["properties"], isColorReplaced = true): PBRMaterial {
	// The slash in front shows that a texture was made from the supplied path and not from the
	// bare name.
	const images = new Map(listImageNames([{ properties }]).map((name) => [name, { path: `/${name}` }]));
	return parseMaterial({ properties }, images, scene, isColorReplaced);
}

test("a picture takes the place of the colour, where the format means that", () => {
	expect(parse([color, picture]).albedoColor.asArray()).toEqual([1, 1, 1]);
	// 0.588 is an sRGB value, about 0.304 in linear space. Here it stays and tints the picture.
	expect(parse([color, picture], false).albedoColor.r).toBeCloseTo(0.304, 2);
	expect(parse([color]).albedoColor.r).toBeCloseTo(0.304, 2);
	// Black times the picture would be black, so the glow shows only if white replaces it. The
	// picture is found by its raw name, whatever its semantic is.
	const glowing = parse([property("$clr.emissive", [0, 0, 0]), property("$raw.EmissiveColor|file", "glow.png", 18)]);
	expect([glowing.emissiveTexture?.name, glowing.emissiveColor.asArray()]).toEqual(["/glow.png", [1, 1, 1]]);
});

test("a mask cuts out, also one that is in the colour's own picture", () => {
	const opacity = property("$mat.opacity", 0);
	// An opacity of 0 would hide the whole surface. The mask sets the transparency mode first, and
	// then alpha stays 1.
	const masked = parse([picture, property("$tex.file", "mask.png", 8), opacity]);
	expect(masked).toMatchObject({ opacityTexture: { name: "/mask.png" }, transparencyMode: 1, alpha: 1 });
	const own = parse([picture, property("$tex.file", "colours.png", 8), opacity]);
	expect(own).toMatchObject({ opacityTexture: null, useAlphaFromAlbedoTexture: true, transparencyMode: 1, alpha: 1 });
	expect(parse([picture, property("$mat.opacity", 0.5)])).toMatchObject({ transparencyMode: null, alpha: 0.5 });
});

test("pictures are tiled as the file says, and surfaces with two sides have both", () => {
	// The five values are the offsets in u and v, the scales in u and v, and the angle. Edge mode
	// 1 clamps u; v has no entry and goes on wrapping.
	const tiles = property("$tex.uvtrafo", [0.5, 0.25, 4, 3, 1], 1);
	const { albedoTexture, backFaceCulling } = parse([picture, tiles, property("$tex.mapmodeu", 1, 1), property("$mat.twosided", 1)]);
	expect(albedoTexture).toMatchObject({ uOffset: 0.5, vOffset: 0.25, uScale: 4, vScale: 3, wAng: 1, wrapU: 0, wrapV: 1 });
	expect(backFaceCulling).toBe(false);
});

test("of a picture inside the file, the name that it once had isn't looked for", () => {
	const inside = property("$raw.DiffuseColor|file", "*0", 18);
	// Both entries belong to the diffuse slot, but a name with an asterisk rules out the slot's
	// other names.
	expect(listImageNames([{ properties: [inside, property("$tex.file", "inside.png", 1)] }])).toEqual(["*0"]);
});
