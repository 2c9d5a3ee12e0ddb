/*
 * Gives light profiles a lamp icon, and no other behaviour.
 */
import { LampCeiling } from "lucide-react";
import type { AssetKind } from "./kind.ts";
import { icon } from "./thumbnails/icons.tsx";

export const lightProfile: AssetKind = { Thumbnail: icon(LampCeiling) };
