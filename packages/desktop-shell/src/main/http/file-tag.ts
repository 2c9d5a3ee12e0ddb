import type { Stats } from "node:fs";

/** Another one for each version of a file, as far as its size and date tell. */
export const toFileTag = ({ size, mtimeMs }: Pick<Stats, "size" | "mtimeMs">): string => `"${size.toString(36)}-${mtimeMs.toString(36)}"`;
