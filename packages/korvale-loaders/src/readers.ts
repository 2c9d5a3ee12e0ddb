import { readObj } from "./obj/readObj.ts";
import { readPly } from "./splats/readPly.ts";
import { readSog } from "./splats/readSog.ts";
import { readSplat } from "./splats/readSplat.ts";
import { readSpz } from "./splats/readSpz.ts";
import { BinaryStl, readStl } from "./stl/readStl.ts";

/** Convert the bytes of a file to arrays for the engine. They also run in workers, so they can't use the page or a scene. */
export const readers = { obj: readObj, stl: readStl, ply: readPly, splat: readSplat, spz: readSpz, sog: readSog };

/** `otherEncoding`: of names that aren't UTF-8, in formats that have names. */
type Reader = (bytes: Uint8Array<ArrayBuffer>, otherEncoding?: string) => ReadFile | Promise<ReadFile>;

export const findReader = (name: ReaderName): Reader => readers[name];

export type ReaderName = keyof typeof readers;
export type ReadFile<K extends ReaderName = ReaderName> = Awaited<ReturnType<(typeof readers)[K]>>;

/** A file that is read part by part, as it arrives. */
export interface ArrivingFile {
	add(part: Uint8Array): void;
	finish(): ReadFile;
}

/** Given the first part and the size of a file, these tell whether it can be read so. All others need it as a whole. */
export const arrivingFiles: Partial<Record<ReaderName, (start: Uint8Array, size: number) => ArrivingFile | null>> = {
	stl: BinaryStl.open,
};
