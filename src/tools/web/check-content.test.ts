/*
 * Writes small files to a temporary folder, where `checkContent` must accept those whose
 * beginnings suit their names and refuse the others with a message that names the file.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { crc32 } from "node:zlib";
import sharp from "sharp";
import { expect, test } from "vitest";
import { images } from "../../../tests/support/file-shell.ts";
import { makeExr, makeHdr } from "../../../tests/support/panoramas.ts";
import { checkContent } from "./check-content.ts";

const folder = mkdtempSync(join(tmpdir(), "content-"));

function check(name: string, content: Uint8Array | string): Promise<void> {
	writeFileSync(join(folder, name), content);
	return checkContent(join(folder, name), images.metadata);
}

/** A valid image that says to be larger than it is. */
async function makeBoastful(edge: number): Promise<Buffer> {
	const image = await sharp({ create: { width: 4, height: 4, channels: 3, background: "#888" } })
		.png()
		.toBuffer();
	// In a PNG, width and height stand at bytes 16 and 20, after 8 bytes of signature, 4 of length
	// and 4 of type.
	image.writeUInt32BE(edge, 16);
	image.writeUInt32BE(edge, 20);
	// The checksum covers bytes 12 to 28, type and data; left stale, it could make the image count
	// as broken.
	image.writeUInt32BE(crc32(image.subarray(12, 29)), 29);
	return image;
}

test("files are what their names say", async () => {
	const gray = () => [1, 1, 1] as const;
	await check("a.hdr", makeHdr(2, 1, gray));
	await check("a.exr", makeExr(2, 1, gray));
	await check("a.png", await makeBoastful(4));
	await check("a.gltf", "{}");
	await check("license.html", "<!doctype html><h1>License</h1>");
	// Begins like a tag, but no known one follows, and `.bin` has no required beginning.
	await check("a.bin", "<\u0001");
});

test("others are refused by name", async () => {
	const page = "<!doctype html><h1>Not found</h1>";
	for (const name of ["a.gltf", "a.jpg", "a.zip", "a.hdr"]) {
		await expect(check(name, page)).rejects.toThrow(`"${name}" is a web page`);
	}
	await expect(check("b.png", "no picture")).rejects.toThrow('"b.png" is not an image');
	await expect(check("b.exr", "no picture")).rejects.toThrow('"b.exr" is not a valid .exr file');
	// 10^10 pixels are more than 2^29, but an image reader may refuse such a size by itself, hence
	// two messages.
	await expect(check("b.png", await makeBoastful(100_000))).rejects.toThrow(/"b.png" (has 100000 × 100000 pixels|is not an image)/);
});
