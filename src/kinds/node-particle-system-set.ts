/*
 * Ties meshes that carry a particle graph to their folder of records, with findNewestEffects as
 * the step that can swap a record's graph for that of an effect file.
 */
import { ServerCog } from "lucide-react";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";
import { findNewestEffects } from "./particles/newest-effects.ts";
import { NodeParticleSystemSetMesh } from "./particles/node-particle-system-set-mesh.ts";

export const nodeParticleSystemSet: ObjectKind<NodeParticleSystemSetMesh> = {
	classNames: ["NodeParticleSystemSetMesh"],
	family: "mesh",
	file: fileForEach<NodeParticleSystemSetMesh>({
		folder: "nodeParticleSystemSets",
		words: "node particle system set",
		startLoading: findNewestEffects,
		read: (record, { scene, rootUrl }) => NodeParticleSystemSetMesh.Parse(record, scene, rootUrl),
	}),
	icon: ServerCog,
	// The set is null until a build has finished, so before that a mesh has no companions.
	getCompanions: ({ particleSystemSet }) => particleSystemSet?.systems ?? [],
};
