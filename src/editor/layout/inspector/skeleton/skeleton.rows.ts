/*
 * Pairs the guard for skeletons with the shared sections, which define all of its rows.
 */
import type { Skeleton } from "korvale";
import { isSkeleton } from "../../../../tools/guards/nodes.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { skeletonSections } from "./sections.ts";

export const inspector: ObjectInspector<Skeleton> = { accepts: isSkeleton, rows: skeletonSections };
