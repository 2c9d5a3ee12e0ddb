import { ServerCog } from "lucide-react";
import { isNodeParticleSystemSetMesh } from "../tools/guards/particles.ts";
import { listShown } from "../tools/scene/contents.ts";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";
import { getMeshFocus } from "./mesh/focus.ts";
import { findNewestEffects } from "./particles/newest-effects.ts";
import { NodeParticleSystemSetMesh } from "./particles/node-particle-system-set-mesh.ts";

export const nodeParticleSystemSet: ObjectKind<NodeParticleSystemSetMesh> = {
	classNames: ["NodeParticleSystemSetMesh"],
	family: "mesh",
	list: (scene) => listShown(scene, "meshes").filter(isNodeParticleSystemSetMesh),
	file: fileForEach<NodeParticleSystemSetMesh>({
		folder: "nodeParticleSystemSets",
		words: "node particle system set",
		startLoading: findNewestEffects,
		read: (record, { scene, rootUrl }) => NodeParticleSystemSetMesh.Parse(record, scene, rootUrl),
	}),
	clone: (mesh, name, { doNotCloneChildren }) => mesh.clone(name, mesh.parent, doNotCloneChildren),
	icon: ServerCog,
	getFocus: getMeshFocus,
	getCompanions: ({ particleSystemSet }) => particleSystemSet?.systems ?? [],
};
