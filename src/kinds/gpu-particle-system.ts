import { Sparkles } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const gpuParticleSystem: ObjectKind = {
	classNames: ["GPUParticleSystem"],
	icon: Sparkles,
};
