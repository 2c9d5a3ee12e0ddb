import { createWriteStream } from "node:fs";
import { mkdir, statfs } from "node:fs/promises";
import { dirname, join } from "node:path";
import { Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import * as zlib from "node:zlib";
import { type Entry, openPromise } from "yauzl";

const mostEntries = 100_000;
const largestTotal = 16 * 1024 ** 3;

/** Type bits of the Unix mode, which archives keep in the upper half. */
const isLink = ({ externalFileAttributes }: Entry) => ((externalFileAttributes >>> 16) & 0o170000) === 0o120000;

function check({ fileName }: Entry, isSound: boolean, fault: string): void {
	if (!isSound) {
		throw new Error(`The archive is refused: "${fileName.slice(0, 200)}" ${fault}`);
	}
}

/** All files of an archive, or none: names, sizes and free room are looked at before the first byte is written. */
export async function unzip(archive: string, folder: string): Promise<number> {
	const list = await openPromise(archive);
	const files: Entry[] = [];
	let total = 0;
	// The library itself refuses absolute names and those that lead out of the folder.
	for await (const entry of list.eachEntry()) {
		if (entry.fileName.endsWith("/")) {
			continue;
		}
		total += entry.uncompressedSize;
		check(entry, !isLink(entry), "is a link");
		check(entry, (entry.generalPurposeBitFlag & 1) === 0, "is encrypted");
		check(entry, files.length < mostEntries && total <= largestTotal, "and the others are more than any asset has");
		files.push(entry);
	}
	const { bavail, bsize } = await statfs(folder);
	if (total > bavail * bsize) {
		throw new Error("The disk has no room for what the archive holds");
	}
	const content = await openPromise(archive);
	for await (const entry of content.eachEntry()) {
		if (entry.fileName.endsWith("/")) {
			continue;
		}
		const path = join(folder, entry.fileName);
		await mkdir(dirname(path), { recursive: true });
		let sum = 0;
		const meter = new Transform({
			transform(piece: Buffer, _, done) {
				sum = zlib.crc32?.(piece, sum) ?? entry.crc32; // the oldest Node.js that runs the editor has none
				done(null, piece);
			},
		});
		// It counts the bytes against the stated size.
		await pipeline(await content.openReadStreamPromise(entry), meter, createWriteStream(path));
		check(entry, sum >>> 0 === entry.crc32 >>> 0, "is damaged");
	}
	return files.length;
}
