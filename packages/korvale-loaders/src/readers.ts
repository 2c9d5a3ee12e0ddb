import { readObj } from "./obj/readObj.ts";
import { readStl } from "./stl/readStl.ts";

/** From a file's bytes to arrays for the engine. They run in workers too, so they use nothing of a page or a scene. */
export const readers = { obj: readObj, stl: readStl };

export type Readers = typeof readers;
export type ReaderName = keyof Readers;
