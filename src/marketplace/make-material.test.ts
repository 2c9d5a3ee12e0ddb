import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test, vi } from "vitest";
import { makeMaterial } from "./make-material.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

/** Writes one-coloured maps of these names, and tells what the material made of them. */
async function wear(maps: Record<string, string>, size = 4) {
	const folder = mkdtempSync(join(tmpdir(), "maps-"));
	for (const [name, color] of Object.entries(maps)) {
		const edge = name.includes("rough") ? size * 2 : size; // maps of a set may differ
		await sharp({ create: { width: edge, height: edge, channels: 3, background: color } }).toFile(join(folder, name));
	}
	await makeMaterial("Wall", Object.keys(maps), { folder, target: "assets/wall" });
	const record = JSON.parse(readFileSync(join(folder, "Wall.material"), "utf8"));
	const pixel = async (file: string) => [...(await sharp(join(folder, file)).raw().toBuffer()).subarray(0, 4)];
	return { record, pixel, name: (slot: string) => record[slot]?.name?.slice("assets/wall/".length) };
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
	expect(await pixel(name("bumpTexture"))).toEqual([0x80, 0x80, 0xff, 0x40]);
	expect((await pixel(name("metallicTexture"))).slice(0, 3)).toEqual([0xff, 0xc0, 0x20]);
	expect(record).toMatchObject({ useParallax: true, invertNormalMapY: true, useRoughnessFromMetallicTextureGreen: true });
});

test.each([
	[
		{ "w_color.png": "#fff", "w_arm.png": "#f80" },
		{ albedoTexture: "w_color.png", metallicTexture: "w_arm.png" },
	],
	[{ "w_color.png": "#fff", "w_ao.png": "#888" }, { ambientTexture: "w_ao.png" }],
	[
		{ "w_normalgl.png": "#88f", "w_metalness.png": "#888" },
		{ bumpTexture: "w_normalgl.png", metallicTexture: "w_metalness.png" },
	],
	[
		{ "w_color.png": "#fff", "w_opacity.png": "#888", "w_emissive.png": "#111" },
		{ opacityTexture: "w_opacity.png", emissiveTexture: "w_emissive.png" },
	],
])("%j", async (maps, slots) => {
	const { name } = await wear(maps as Record<string, string>);
	expect(Object.fromEntries(Object.keys(slots).map((slot) => [slot, name(slot)]))).toEqual(slots);
});
