import { readObj } from "./obj/readObj.ts";
import { readPly } from "./splats/readPly.ts";
import { readSog } from "./splats/readSog.ts";
import { readSplat } from "./splats/readSplat.ts";
import { readSpz } from "./splats/readSpz.ts";
import { readStl, StlReader } from "./stl/readStl.ts";

/** From a file's bytes to arrays for the engine. They run in workers too, so they use nothing of a page or a scene. */
export const readers = { obj: readObj, stl: readStl, ply: readPly, splat: readSplat, spz: readSpz, sog: readSog };

export type ReaderName = keyof typeof readers;
export type ReadFile<K extends ReaderName = ReaderName> = Awaited<ReturnType<(typeof readers)[K]>>;

/** Some begin while a file arrives: they look at its memory each time that more of it is there. */
export const earlyReaders: Partial<Record<ReaderName, () => EarlyReader>> = { stl: () => new StlReader() };

export interface EarlyReader {
	look(memory: Uint8Array, length: number): void;
	finish(file: Uint8Array): ReadFile;
}
