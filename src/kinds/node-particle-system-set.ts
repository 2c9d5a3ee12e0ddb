import type { AbstractMesh } from "korvale";
import { ServerCog } from "lucide-react";
import { keepFiles } from "./files/keep-files.ts";
import type { ObjectKind } from "./kind.ts";
import { getMeshFocus } from "./mesh/focus.ts";

export const nodeParticleSystemSet: ObjectKind<AbstractMesh> = {
	classNames: ["NodeParticleSystemSetMesh"],
	family: "mesh",
	file: keepFiles("nodeParticleSystemSets"),
	icon: ServerCog,
	getFocus: getMeshFocus,
};
