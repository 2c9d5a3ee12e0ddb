import type { ObjectOf } from "korvale";
import { Sparkle } from "lucide-react";
import { isAbstractMesh } from "../tools/guards/nodes.ts";
import { isParticleSystem } from "../tools/guards/particles.ts";
import { keepFiles } from "./files/keep-files.ts";
import type { ObjectKind } from "./kind.ts";

export const particleSystem: ObjectKind<ObjectOf<"particleSystems">> = {
	classNames: ["ParticleSystem"],
	list: (scene) => scene.particleSystems.filter(isParticleSystem),
	file: keepFiles("particleSystems"),
	icon: Sparkle,
	owner: { property: "emitter", accepts: isAbstractMesh },
};
