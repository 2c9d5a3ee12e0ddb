/*
 * Lets shader code read a surface's table values by row name.
 */
import { Rows, surfaceEntry } from "../valueTable.ts";
import { type SurfaceRow, surfaceRowNames } from "./surfaceRowNames.ts";

export const surfaceRows = new Rows<SurfaceRow>(surfaceRowNames, surfaceEntry);
