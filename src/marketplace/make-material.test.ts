/*
 * Runs `makeMaterial` on small pictures of one colour and checks the written record and the pixels
 * of the packed pictures. Most cases go through `wear`, which builds the maps with `makeFromMaps`
 * and offers ways to look at the outcome. The file names decide which slot a map gets, so the
 * table varies names while the colours stay equal; the pixel tests vary colours to see which
 * channel each map ends up in.
 */
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { MeshBuilder, NullEngine, Scene } from "korvale";
import sharp from "sharp";
import { expect, onTestFinished, test, vi } from "vitest";
import { makeFromMaps, packer } from "../../tests/support/make-from-maps.ts";
import { onConsoleLineObservable } from "../tools/console-lines.ts";
import { listen } from "../tools/listen.ts";
import { makeMaterial } from "./make-material.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

/** What the material made of maps with these colours. */
async function wear(...given: Parameters<typeof makeFromMaps>) {
	const { record, folder } = await makeFromMaps(...given);
	// The first four bytes of the raw picture, which are red, green, blue and alpha of its first
	// pixel. One pixel is enough, since each map has a single colour.
	const pixel = async (file: string) => [...(await sharp(join(folder, file)).raw().toBuffer()).subarray(0, 4)];
	// Cuts off the target folder, so the tests can compare plain file names. An empty slot gives
	// undefined.
	return { record, pixel, folder, name: (slot: string) => record[slot]?.name?.slice("assets/wall/".length) };
}

test("normals and heights share a picture, and so do occlusion, roughness and metal", async () => {
	const { record, pixel, name } = await wear({
		"w_diff.png": "#804020",
		"w_nor_dx.png": "#8080ff",
		"w_disp.png": "#404040",
		"w_rough.png": "#c0c0c0",
		"w_metal.png": "#202020",
	});
	expect(name("albedoTexture")).toBe("w_diff.png");
	// The normal's colour stays in the first three channels, and the height, 0x40, becomes the
	// alpha.
	expect(await pixel(name("bumpTexture"))).toEqual([0x80, 0x80, 0xff, 0x40]);
	// Red is occlusion, green roughness and blue metal. No occlusion map was given, so red is
	// 0xff, which means no shadowing.
	expect((await pixel(name("metallicTexture"))).slice(0, 3)).toEqual([0xff, 0xc0, 0x20]);
	expect(record).toMatchObject({ useParallax: true, invertNormalMapY: true, useRoughnessFromMetallicTextureGreen: true });
});

/**
 * Expected wherever occlusion, roughness and metal come from one picture, whether it was delivered
 * that way or packed here.
 */
const orm = { useAmbientOcclusionFromMetallicTextureRed: true, useRoughnessFromMetallicTextureGreen: true };

// Each row gives the files, the slots they should fill and some values of the record. Slots and
// values that a row doesn't name aren't compared.
test.each<[string[], Record<string, string>, object]>([
	[["w_color.png", "w_arm.png"], { albedoTexture: "w_color.png", metallicTexture: "w_arm.png" }, orm],
	[["w_color.png", "w_ao.png"], { ambientTexture: "w_ao.png" }, { metallic: 0, roughness: 1 }],
	[["w_color.png", "w_rough.png"], { metallicTexture: "Wall_ORM.png" }, orm],
	[["w_normalgl.png", "w_metalness.png"], { bumpTexture: "w_normalgl.png", metallicTexture: "w_metalness.png" }, { metallic: null }],
	[["w_diff.png", "w_nor_dx.png"], { bumpTexture: "w_nor_dx.png" }, { invertNormalMapY: true, useParallax: false }],
	[["w_diff.png", "w_NorMaLGL.png"], { bumpTexture: "w_NorMaLGL.png" }, { invertNormalMapY: false }],
	[["w_color.png", "w_opacity.png"], { opacityTexture: "w_opacity.png" }, { transparencyMode: 2, useAlphaFromAlbedoTexture: false }],
	[["w_color.png", "w_emissive.png"], { emissiveTexture: "w_emissive.png" }, { emissiveColor: [1, 1, 1] }],
	[["w_color_old.png", "w_color.png"], { albedoTexture: "w_color.png" }, {}],
	[["w_rough.png", "w_metal.png"], {}, {}],
	// Of one asset: each import leaves the other's relief alone.
	[["w_nor_gl.png", "w_disp.png"], { bumpTexture: "Wall_NormalParallax.png" }, { invertNormalMapY: false }],
	[["w_nor_dx.png", "w_disp.png"], { bumpTexture: "Wall_NormalParallaxDX.png" }, { invertNormalMapY: true }],
	[["rusty_metal_diff.png"], { albedoTexture: "rusty_metal_diff.png" }, { metallicTexture: null, metallic: 0 }],
])("%j", async (names, slots, values) => {
	const { name, record, folder } = await wear(Object.fromEntries(names.map((name) => [name, "#888"])));
	expect(Object.fromEntries(Object.keys(slots).map((slot) => [slot, name(slot)]))).toEqual(slots);
	expect(record).toMatchObject(values);
	// Rows without slots expect that no material is written: roughness and metal alone don't make
	// one.
	expect(existsSync(join(folder, "Wall.material"))).toBe(Object.keys(slots).length > 0);
});

test("maps of any kind are packed: of 16 bits, grey, with alpha", async () => {
	const { pixel, name } = await wear(
		{ "w_nor_gl.png": "#8080ff", "w_disp.png": "#404040", "w_rough.png": "#c0c0c0", "w_ao.png": "#a0a0a0" },
		{
			"w_nor_gl.png": (image) => image.ensureAlpha(0.5),
			"w_disp.png": (image) => image.toColourspace("grey16").png(),
			"w_rough.png": (image) => image.toColourspace("b-w"),
			"w_ao.png": (image) => image.toColourspace("rgb16").png(),
		},
	);
	// Rounds to multiples of 4, so that small differences from converting 16 bits or colour spaces
	// don't count. A full 0xff becomes 0x100: 255 / 4 is 63.75, rounded 64, times 4 is 256.
	const rounded = async (slot: string) => (await pixel(name(slot))).map((value) => Math.round(value / 4) * 4);
	expect(await rounded("bumpTexture")).toEqual([0x80, 0x80, 0x100, 0x40]);
	// Blue is 0 because no metal map was given.
	expect((await rounded("metallicTexture")).slice(0, 3)).toEqual([0xa0, 0xc0, 0]);
});

test("another import keeps the material's number and what its user has set, and brings new pictures", async () => {
	const wall = { "w_diff.png": "#888", "w_rough.png": "#888" };
	const { record, folder } = await makeFromMaps(wall);
	// Stands for the user's edits: a value of the material itself, and one within a texture's
	// record, which has to survive although that texture gets a new picture.
	const former = { ...record, roughness: 0.3, albedoTexture: { ...record["albedoTexture"], uScale: 4 } };
	// Another target than the first import had, so that the new names and urls differ from the
	// former ones.
	const folders = { folder, target: "assets/wall/4k", former };
	await makeMaterial({ id: "wall", name: "Wall" }, Object.keys(wall), folders, packer, () => {});
	const picture = (name: string) => ({ name: `assets/wall/4k/${name}`, url: `assets/wall/4k/${name}` });
	// Just `name` and `url` of the two textures may change; whatever else `former` holds must come
	// back as it was.
	expect(JSON.parse(readFileSync(join(folder, "Wall.material"), "utf8"))).toEqual({
		...former,
		albedoTexture: { ...former.albedoTexture, ...picture("w_diff.png") },
		metallicTexture: { ...record["metallicTexture"], ...picture("Wall_ORM.png") },
	});
});

test("a damaged map costs only itself", async () => {
	const warnings: string[] = [];
	// Ends the listening with this test, so later tests don't add to its warnings.
	onTestFinished(listen(onConsoleLineObservable, ({ text }) => void warnings.push(text)));
	const folder = mkdtempSync(join(tmpdir(), "maps-"));
	for (const name of ["w_diff.png", "w_nor_gl.png"]) {
		await sharp({ create: { width: 4, height: 4, channels: 3, background: "#888" } }).toFile(join(folder, name));
	}
	// Text under the name of a picture: it is recognized as a map by its name and fails when it is
	// read.
	for (const name of ["w_disp.png", "w_rough.png"]) {
		writeFileSync(join(folder, name), "no picture");
	}
	const names = ["w_diff.png", "w_nor_gl.png", "w_disp.png", "w_rough.png"];
	await makeMaterial({ id: "wall", name: "Wall" }, names, { folder, target: "assets/wall" }, packer, () => {});
	const record = JSON.parse(readFileSync(join(folder, "Wall.material"), "utf8"));
	// The normals couldn't be packed with the heights, so their own file is used. Without a
	// readable roughness map, the slot stays empty and the plain value 1 applies.
	expect(record).toMatchObject({ bumpTexture: { name: "assets/wall/w_nor_gl.png" }, metallicTexture: null, roughness: 1 });
	// One warning for each packed picture that failed: normals with heights, and roughness.
	expect(warnings).toEqual([expect.stringMatching(/could not be made/), expect.stringMatching(/could not be made/)]);
});

test("a running game goes on making meshes in its own scene", async () => {
	const game = new Scene(new NullEngine());
	await makeFromMaps({ "w_diff.png": "#888" });
	// The sphere is given no scene, so it goes to the current one. If making a material left a
	// scene of its own behind as the current one, the game's new meshes would land there.
	expect(MeshBuilder.CreateSphere("bullet", {}).getScene()).toBe(game);
});
