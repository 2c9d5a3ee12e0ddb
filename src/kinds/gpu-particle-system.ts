import { Sparkles } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const gpuParticleSystem: ObjectKind = {
	words: "GPU particle system",
	classNames: ["GPUParticleSystem"],
	icon: Sparkles,
};
