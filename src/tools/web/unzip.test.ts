/*
 * Packs small archives in memory, with false sizes, odd names or cut ends where a case needs them,
 * and unpacks each in a fresh temporary folder. Refusals are told apart by their messages, and
 * some tests also look into the folder to see what was or wasn't written. Accepted archives are
 * judged by the returned names, the folder listings and the contents.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { makeZip, type ZipEntry } from "../../../tests/support/zip.ts";
import { unzip } from "./unzip.ts";

/**
 * The archive lies in the same folder that it is unpacked to, so "a.zip" shows up in the listings
 * below.
 */
function writeArchive(archive: Buffer): { path: string; folder: string } {
	const folder = mkdtempSync(join(tmpdir(), "zip-"));
	const path = join(folder, "a.zip");
	writeFileSync(path, archive);
	return { path, folder };
}

// Links and encryption are found while the entries are read; a false size or checksum shows only
// while the file is written. In the last case each of the 30 files states just under 4 GiB, which
// is allowed for one file, but five of them already exceed the total of 16 GiB.
test.each<[string, ZipEntry[], RegExp]>([
	["a way out", [{ name: "../x", data: "x" }], /\.\.\/x/],
	["an absolute name", [{ name: "/tmp/x", data: "x" }], /\/tmp\/x/],
	["a drive", [{ name: "C:/x", data: "x" }], /C:\/x/],
	["a link", [{ name: "link", data: "/etc", mode: 0o120777 }], /"link" is a link/],
	[
		"a file behind a link",
		[
			{ name: "link", data: "/etc", mode: 0o120777 },
			{ name: "link/passwd", data: "x" },
		],
		/"link" is a link/,
	],
	["encryption", [{ name: "x", data: "x", isEncrypted: true }], /"x" is encrypted/],
	["a size that lies", [{ name: "x", data: "x".repeat(100_000), stated: { size: 10 } }], /"x" too many bytes/],
	["damage", [{ name: "x", data: "x", stated: { crc: 1 } }], /"x" is damaged/],
	["more than any asset", Array.from({ length: 30 }, (_, index) => ({ name: `${index}`, stated: { size: 0xffff_fff0 } })), /larger than/],
])("an archive with %s is refused", async (_, entries, message) => {
	const { path, folder } = writeArchive(makeZip([{ name: "good.txt", data: "good" }, ...entries]));
	await expect(unzip(path, folder)).rejects.toThrow(message);
	expect(existsSync(join(folder, "link"))).toBe(false);
});

test("an archive that is cut off, or none, is refused", async () => {
	const sound = makeZip([{ name: "good.txt", data: "good" }]);
	for (const content of [sound.subarray(0, 60), Buffer.from("<h1>Not found</h1>"), Buffer.alloc(0)]) {
		const { path, folder } = writeArchive(content);
		await expect(unzip(path, folder)).rejects.toThrow(/^The archive is refused: /);
	}
});

test("a million names are refused before one of them is read", async () => {
	const archive = makeZip([{ name: "x", data: "x" }]);
	// The end of an archive in its long form, which counts beyond 65,535.
	const long = Buffer.alloc(56);
	long.write("PK\x06\x06", "latin1");
	// Offset 32 holds the total count of entries, though the archive has just one. The count alone
	// has to be enough for the refusal.
	long.writeBigUInt64LE(1_000_000n, 32);
	const locator = Buffer.alloc(20);
	locator.write("PK\x06\x07", "latin1");
	// The long record starts where the usual end of 22 bytes was cut off, and the locator has to
	// name that offset.
	locator.writeBigUInt64LE(BigInt(archive.length - 22), 8);
	const { path, folder } = writeArchive(Buffer.concat([archive.subarray(0, -22), long, locator, archive.subarray(-22)]));
	await expect(unzip(path, folder)).rejects.toThrow(/names 1000000 files/);
	expect(readdirSync(folder)).toEqual(["a.zip"]);
});

test("archives of other systems are unpacked", async () => {
	const notes = [{ name: "__MACOSX/" }, { name: "__MACOSX/maps/._Größe.png", data: "Mac OS X" }];
	const { path, folder } = writeArchive(
		makeZip([{ name: "maps\\Größe.txt", data: "1 m" }, { name: "empty/" }, { name: "nothing" }, ...notes]),
	);
	// The folder "empty/" is created but not returned, since only files are.
	expect(await unzip(path, folder)).toEqual(["maps/Größe.txt", "nothing"]);
	expect(readFileSync(join(folder, "maps/Größe.txt"), "utf8")).toBe("1 m");
	expect(readFileSync(join(folder, "nothing"), "utf8")).toBe("");
	expect(readdirSync(folder).sort()).toEqual(["a.zip", "empty", "maps", "nothing"]);
	expect(readdirSync(join(folder, "empty"))).toEqual([]);
});

test("names that would be hidden or mean something else are changed, and notes of a Mac left out", async () => {
	const names = [".git/hooks/post-checkout", "./maps/.wood.png", "maps/aux.png", "maps/._wood.png", "maps/.DS_Store"];
	const { path, folder } = writeArchive(makeZip(names.map((name) => ({ name, data: name }))));
	expect(await unzip(path, folder)).toEqual(["_git/hooks/post-checkout", "./maps/_wood.png", "maps/_aux.png"]);
	expect(readdirSync(folder).sort()).toEqual(["_git", "a.zip", "maps"]);
	// Each file holds its old name, so this shows that the content came from ".wood.png" and not
	// from the note "._wood.png".
	expect(readFileSync(join(folder, "maps/_wood.png"), "utf8")).toBe("./maps/.wood.png");
});
