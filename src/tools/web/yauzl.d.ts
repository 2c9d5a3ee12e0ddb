/**
 * Declares the part of yauzl that is used here: open an archive, walk through its entries, read
 * one as a stream.
 */
declare module "yauzl" {
	export interface Entry {
		fileName: string;
		uncompressedSize: number;
		crc32: number;
		generalPurposeBitFlag: number;
		externalFileAttributes: number;
	}
	export interface ZipFile {
		entryCount: number;
		eachEntry(): AsyncIterable<Entry>;
		openReadStreamPromise(entry: Entry): Promise<import("node:stream").Readable>;
		close(): void;
	}
	export function openPromise(path: string, options: { autoClose: boolean }): Promise<ZipFile>;
}
