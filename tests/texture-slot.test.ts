/*
 * Drives one editor window on an empty project and checks how a material's texture slots take
 * picture files that are dropped, replaced, broken, missing or half written. The tests look from
 * two sides: the page shows the slot, its thumbnail and messages, while code evaluated in the
 * viewport reads the texture of the scene itself. They build on each other and have to run in
 * order: the first makes the box and its material, and the later ones go on with the `green.webp`
 * that it leaves in the albedo slot. The pictures are made before the first test.
 */
import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { HDRCubeTexture, PBRMaterial, Texture } from "korvale";
import sharp from "sharp";
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
/**
 * Belongs to the window of `beforeAll`. Tests that reopen the project replace `editor` but not
 * this, so code that looks into the scene after a reopen has to ask for a viewport of its own.
 */
let viewport: Viewport;

const asset = (name: string) => join(editor.projectFolder, "assets", name);
/** Outside of the project, which would follow a file that only gets another name. */
const away = () => join(editor.projectFolder, "..", "away.webp");

/** The simplest form of each: one colour, without compression. */
function writeBitmap(path: string, [red, green, blue]: number[]) {
	// Two headers of 14 and 40 bytes, then two rows of two pixels. A row has 6 bytes of colour and
	// is padded to 8, as bitmap rows end on a multiple of four, which makes 16.
	const file = Buffer.alloc(54 + 16);
	file.write("BM");
	// Each pair is a value and its offset: file size, start of the pixels, size of the second
	// header, width, height and size of the pixel data. What isn't written stays zero, the
	// compression field included, and that means none.
	for (const [value, at] of [
		[file.length, 2],
		[54, 10],
		[40, 14],
		[2, 18],
		[2, 22],
		[16, 34],
	] as const) {
		file.writeUInt32LE(value, at);
	}
	file.writeUInt16LE(1, 26);
	file.writeUInt16LE(24, 28);
	// The first row has its pixels at 54 and 57, the second at 62 and 65, because bytes 60 and 61
	// are padding. Blue comes first in a bitmap.
	for (const at of [54, 57, 62, 65]) {
		file.set([blue!, green!, red!], at);
	}
	writeFileSync(path, file);
}

beforeAll(async () => {
	editor = await openFixture("empty");
	viewport = await Viewport.of(editor);
	const green = sharp({ create: { width: 8, height: 4, channels: 3, background: "#00ff00" } });
	for (const format of ["png", "jpeg", "webp"] as const) {
		writeFileSync(asset(`green.${format}`), await green.clone().toFormat(format).toBuffer());
	}
	writeBitmap(asset("green.bmp"), [0, 255, 0]);
	const light = Buffer.from([64, 128, 255, 129]);
	// The header announces 2 rows of 4, so eight pixels of four bytes follow. Mapping turns the
	// text into bytes too, since `Buffer.concat` takes no strings.
	const panorama = ["#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 2 +X 4\n", ...Array(8).fill(light)].map((part) => Buffer.from(part));
	writeFileSync(asset("sky.hdr"), Buffer.concat(panorama));
	writeFileSync(asset("notes.txt"), "no picture");
	writeFileSync(asset("broken.png"), "no picture");
});

/**
 * A function, so that it finds the slot in the window that `editor` holds at the time of the call,
 * also after a reopen.
 */
const slot = () => editor.page.getByRole("group", { name: "Albedo Texture", exact: true });
const drop = (name: string) => editor.drop(slot(), "assets", asset(name));
const thumbnail = () => slot().locator("img");

test("a dropped picture is worn, has a thumbnail, and its settings act", async () => {
	await editor.click("Add", "Box Mesh");
	await viewport.drawn(1); // the inspector is drawn once more, and would close the menu
	await editor.click("Create Material", "PBR Material");
	// Gives null while the slot is empty, and otherwise plain values, as the texture itself can't
	// leave the page.
	const read = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => {
			const material = preview.scene!.meshes[0]!.material as PBRMaterial;
			const texture = material.albedoTexture as Texture | null;
			return (
				texture && { url: texture.url, isReady: texture.isReady(), scales: [texture.uScale, texture.vScale], gamma: texture.gammaSpace }
			);
		});
	// Has to come before the first picture: only an empty slot shows that the text file was not
	// taken.
	await drop("notes.txt");
	expect(await read()).toBeNull();
	for (const format of ["png", "jpeg", "webp", "bmp"]) {
		await drop(`green.${format}`);
		await expect.poll(read).toMatchObject({ url: `assets/green.${format}`, isReady: true });
		// The picture is 2 or 8 pixels wide, so a width of 256 can only be that of a thumbnail
		// made from it.
		await expect.poll(() => thumbnail().evaluate((image) => (image as HTMLImageElement).naturalWidth)).toBe(256);
	}
	const size = slot().getByLabel("Size", { exact: true });
	await editor.type(size, "3");
	expect(await read()).toMatchObject({ scales: [3, 3] });
	// A better picture lies as the former one did.
	await drop("green.png");
	await expect.poll(read).toMatchObject({ url: "assets/green.png", scales: [3, 3] });
	// The first undo takes back the drop of `green.png`, the second the size. What remains is the
	// bitmap with scales of 1.
	await editor.keys("Control+Z", "Control+Z");
	expect(await read()).toMatchObject({ scales: [1, 1] });
	// The panel is made anew, and the thumbnail is there at once.
	await expect.poll(() => size.inputValue()).toBe("1");
	expect(await thumbnail().count()).toBe(1);

	await editor.click("Albedo Texture settings");
	// The size of the bitmap, the last of the four formats; the other pictures are 8x4.
	await editor.sees("2x2");
	await editor.click("Gamma Space");
	expect(await read()).toMatchObject({ gamma: false });
	await editor.keys("Escape");
	// Takes back the gamma setting and then the drop of the bitmap, which leaves the WebP file
	// that the following tests expect.
	await editor.keys("Control+Z", "Control+Z");
	await expect.poll(read).toMatchObject({ url: "assets/green.webp" });
});

test("a picture that can't be read leaves the slot as it was, and is named", async () => {
	await drop("broken.png");
	await editor.sees('"broken.png" can\'t be read as an image.');
	expect(await slot().getByText("Failed").count()).toBe(0);
	expect(await thumbnail().count()).toBe(1);
});

/** The user comes back from another program. */
const focus = () => editor.page.evaluate(() => dispatchEvent(new Event("focus")));

test("a picture that another program has changed shows when it is dropped anew or the window gets the focus, and not before it is whole", async () => {
	const readColor = () =>
		viewport.editor.evaluate(async ({ layout: { preview } }) => {
			const { albedoTexture } = preview.scene!.meshes[0]!.material as PBRMaterial;
			return albedoTexture && [...((await albedoTexture.readPixels()) as Uint8Array).subarray(0, 3)];
		});
	// Lossless, so that the colours read back can be compared exactly.
	const paint = (background: string) =>
		sharp({ create: { width: 8, height: 4, channels: 3, background } })
			.webp({ lossless: true })
			.toBuffer();
	const blue = await paint("#0000ff");
	await editor.click("Clear Albedo Texture");
	writeFileSync(asset("green.webp"), blue.subarray(0, blue.length / 2));
	await drop("green.webp");
	await editor.click("Console");
	await editor.sees(/green\.webp" has changed, but can't be read, so its previous version is still shown/);
	// The slot was cleared and only half of the blue file is on disk, yet green is still shown. It
	// is compared loosely because the first WebP file was written with lossy compression.
	expect((await readColor())![1]).toBeGreaterThan(250);

	writeFileSync(asset("green.webp"), blue);
	await editor.click("Clear Albedo Texture");
	await drop("green.webp");
	await expect.poll(readColor).toEqual([0, 0, 255]);
	writeFileSync(asset("green.webp"), await paint("#ff0000"));
	// Nothing is dropped this time: the focus alone has to make the editor read the file again.
	await focus();
	await expect.poll(readColor).toEqual([255, 0, 0]);
});

test("a panorama is a reflection and no colour; its settings turn it", async () => {
	await editor.drop(slot(), "assets", asset("sky.hdr"));
	const reflection = editor.page.getByRole("group", { name: "Reflection Texture", exact: true });
	await editor.drop(reflection, "assets", asset("sky.hdr"));
	await editor.type(reflection.getByLabel("Rotation Y"), "1");
	const read = () =>
		viewport.editor.evaluate(({ layout: { preview } }) => {
			const { albedoTexture, reflectionTexture } = preview.scene!.meshes[0]!.material as PBRMaterial;
			return [albedoTexture?.url, reflectionTexture?.url, reflectionTexture?.isReady(), (reflectionTexture as HDRCubeTexture).rotationY];
		});
	// The albedo slot has refused the panorama and kept its picture, while the reflection slot has
	// taken both the file and the rotation.
	await expect.poll(read).toEqual(["assets/green.webp", "assets/sky.hdr", true, 1]);
	await editor.click("Clear Reflection Texture");
});

test("a missing file is told, and loads when it is back", async () => {
	// The box and its texture must be in the saved project, or the reopened editor would have
	// nothing to miss.
	await editor.save();
	renameSync(asset("green.webp"), away());
	editor = await editor.reopen();
	await editor.sees(/green\.webp": there is no such file/);
	await editor.select("New Box");
	await editor.sees("Failed to load texture");
	await editor.sees("...assets/green.webp");
	renameSync(away(), asset("green.webp"));
	await editor.click("Reload");
	await thumbnail().waitFor();
	expect(await editor.page.getByText("Failed to load texture").count()).toBe(0);
});

test("a missing file that comes back in two halves shows once it is whole", async () => {
	renameSync(asset("green.webp"), away());
	editor = await editor.reopen();
	await editor.select("New Box");
	await editor.sees("Failed to load texture");
	const bytes = readFileSync(away());
	writeFileSync(asset("green.webp"), bytes.subarray(0, bytes.length / 2));
	await focus();
	const { editor: page } = await Viewport.of(editor);
	const readError = () => page.evaluate(({ layout: { preview } }) => preview.scene!.textures[0]!.internalTexture!.error);
	// Waits until the half has been tried and refused. If the whole file were written earlier, the
	// half might never be read.
	await expect.poll(readError).toMatch(/^Can't show/);
	writeFileSync(asset("green.webp"), bytes);
	await focus();
	await thumbnail().waitFor();
});
