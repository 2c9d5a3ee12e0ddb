import { Sparkle } from "lucide-react";
import { keepFiles } from "./files/keep-files.ts";
import type { ObjectKind } from "./kind.ts";

export const particleSystem: ObjectKind = {
	classNames: ["ParticleSystem"],
	file: keepFiles("particleSystems"),
	icon: Sparkle,
};
