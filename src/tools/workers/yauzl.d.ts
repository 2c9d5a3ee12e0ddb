/**
 * Describes the part of yauzl that works with promises: open an archive, iterate over its entries,
 * and stream one of them.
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
		eachEntry(): AsyncIterable<Entry>;
		openReadStreamPromise(entry: Entry): Promise<NodeJS.ReadableStream>;
	}
	export function openPromise(path: string): Promise<ZipFile>;
}
