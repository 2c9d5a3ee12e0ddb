import type { AbstractMesh } from "korvale";
import { ServerCog } from "lucide-react";
import type { ObjectKind } from "./kind.ts";

export const nodeParticleSystemSet: ObjectKind<AbstractMesh> = {
	words: "node particle system set",
	classNames: ["NodeParticleSystemSetMesh"],
	family: "mesh",
	icon: ServerCog,
};
