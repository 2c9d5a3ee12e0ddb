import { LampCeiling } from "lucide-react";
import type { AssetKind } from "./kind.ts";
import { icon } from "./pictures/pictures.tsx";

export const lightProfile: AssetKind = { Thumbnail: icon(LampCeiling) };
