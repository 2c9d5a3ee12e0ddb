import { Sparkles } from "lucide-react";
import type { AssetKind } from "./kind.ts";
import { icon } from "./pictures/pictures.tsx";

export const nodeParticleSystemSet: AssetKind = { Picture: icon(Sparkles), open: { window: "nodeParticleSystemSet" } };
