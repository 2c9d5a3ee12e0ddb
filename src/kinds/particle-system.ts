import { Sparkle } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const particleSystem: ObjectKind = {
	words: "particle system",
	classNames: ["ParticleSystem"],
	icon: Sparkle,
};
