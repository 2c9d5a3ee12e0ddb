import type { Stats } from "node:fs";

/** Changes with each version of a file, as far as its size and date show. */
export const toFileTag = ({ size, mtimeMs }: Pick<Stats, "size" | "mtimeMs">): string => `"${size.toString(36)}-${mtimeMs.toString(36)}"`;
