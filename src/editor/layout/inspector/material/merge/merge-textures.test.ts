import { existsSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { NullEngine, PBRMaterial, Scene, Texture } from "korvale";
import sharp from "sharp";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import type { EditorWindow } from "../../../../editor-window.ts";

vi.mock("desktop-shell/page", () => import("../../../../../../tests/support/file-shell.ts"));
/**
 * Vitest moves vi.mock calls to the top, so an object that their factories use must be hoisted as
 * well.
 */
const answers = vi.hoisted(() => ({ path: "", alerts: [] as unknown[] }));
vi.mock("../../../../../tools/dialog.ts", () => ({ saveSingleFileDialog: () => answers.path }));
vi.mock("../../../../../ui/dialog.tsx", () => ({ showAlert: (title: unknown) => answers.alerts.push(title) }));
// The merge starts this check without waiting for it, so real work could run on after the test had
// ended.
vi.mock("../../../../../project/compressed-textures.ts", () => ({ checkProjectCachedCompressedTextures: async () => {} }));

/**
 * Imported only now, so that the module gets the replaced dialogs and file access.
 */
const { mergeIntoOrm } = await import("./merge-textures.ts");
const { projectConfiguration } = await import("../../../../../tools/project-configuration.ts");

const folder = mkdtempSync(join(tmpdir(), "merge-"));
mkdirSync(join(folder, "assets"));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Gives every pixel the same four values, so the first pixel of a result speaks for the whole
 * picture.
 */
async function makeTexture(scene: Scene, name: string, pixel: number[], size = 2): Promise<Texture> {
	const data = Buffer.from(Array.from({ length: size * size }, () => pixel).flat());
	await sharp(data, { raw: { width: size, height: size, channels: 4 } })
		.png()
		.toFile(join(folder, "assets", name));
	// Created without a file, so nothing is loaded; the merge finds the picture by the name that
	// is set next.
	const texture = new Texture(null, scene);
	texture.name = texture.url = `assets/${name}`;
	return texture;
}

let material: PBRMaterial;
const editor = {} as EditorWindow;

beforeEach(async () => {
	projectConfiguration.path = join(folder, "project.korvale");
	answers.path = join(folder, "assets/orm.png");
	// Empties the array in place, since the mock pushes into this same one.
	answers.alerts.length = 0;
	const scene = new Scene(new NullEngine());
	material = new PBRMaterial("material", scene);
	material.metallicTexture = await makeTexture(scene, "metal.png", [1, 2, 3, 255]);
	// The metallic texture is flipped and the ambient one isn't, which a merge allows because it
	// compares vScale without its sign. The uScale must be equal, hence 3 on both.
	Object.assign(material.metallicTexture, { vScale: -1, uScale: 3 });
	material.useMetallnessFromMetallicTextureBlue = true;
	material.useAmbientInGrayScale = true;
	material.ambientTexture = await makeTexture(scene, "ambient.png", [90, 0, 0, 255]);
	Object.assign(material.ambientTexture, { uScale: 3 });
});

test("ambient and metallic textures become one picture that lies as they did", async () => {
	expect(await mergeIntoOrm(editor, material)).toBe(true);
	const pixels = await sharp(answers.path).raw().toBuffer();
	// Red 90 comes from the ambient texture; 2, 3 and 255 are the green, blue and alpha of the
	// metallic one.
	expect([...pixels.subarray(0, 4)]).toEqual([90, 2, 3, 255]);
	const { metallicTexture, ambientTexture } = material;
	expect(ambientTexture).toBeNull();
	expect(metallicTexture).toMatchObject({ name: "assets/orm.png", vScale: -1, uScale: 3 });
	expect(material).toMatchObject({ useMetallnessFromMetallicTextureBlue: true, useAmbientOcclusionFromMetallicTextureRed: true });
});

test("a plain metal map stays as metallic as it was beside occlusion, and tells nothing of roughness", async () => {
	material.useMetallnessFromMetallicTextureBlue = false;
	expect(await mergeIntoOrm(editor, material)).toBe(true);
	const pixels = await sharp(answers.path).raw().toBuffer();
	// With the blue switch off, metalness was read from red, so the 1 moves to blue. Green still
	// receives 2, but the roughness switch stays off and nothing reads it.
	expect([...pixels.subarray(0, 4)]).toEqual([90, 2, 1, 255]);
	expect(material).toMatchObject({ useMetallnessFromMetallicTextureBlue: true, useRoughnessFromMetallicTextureGreen: false });
});

test("pictures of different sizes or places on the surface, and a cancelled dialog, change nothing", async () => {
	const before = material.serialize();
	answers.path = "";
	expect(await mergeIntoOrm(editor, material)).toBe(false);
	// Cancelling is the user's choice, so it ends the merge without a message.
	expect(answers.alerts).toEqual([]);
	// Replaces the file under the same name: 4 by 4 pixels against the 2 by 2 of the metallic
	// picture.
	await makeTexture(material.getScene(), "ambient.png", [90, 0, 0, 255], 4);
	expect(await mergeIntoOrm(editor, material)).toBe(false);
	expect(answers.alerts).toEqual(["Can't merge textures"]);
	expect(material.serialize()).toEqual(before);
	// Equal sizes again, so that the merge gets as far as comparing the placement.
	await makeTexture(material.getScene(), "ambient.png", [90, 0, 0, 255]);
	answers.path = join(folder, "assets/never.png");
	material.ambientTexture!.coordinatesIndex = 1; // as models have it that were shaded beforehand
	expect(await mergeIntoOrm(editor, material)).toBe(false);
	expect(answers.alerts).toHaveLength(2);
	// The dialog would have answered with this path, so its absence shows that the merge stopped
	// before writing.
	expect(existsSync(answers.path)).toBe(false);
});
