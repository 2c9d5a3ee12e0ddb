import type { NodeParticleSystemSetMesh } from "../../../../kinds/particles/node-particle-system-set-mesh.ts";
import { isNodeParticleSystemSetMesh } from "../../../../tools/guards/particles.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { ParticleSetButton } from "./particle-set-button.tsx";

/** Effects that a graph describes. What they have in common with other meshes stands above. */
export const inspector: ObjectInspector<NodeParticleSystemSetMesh> = {
	accepts: isNodeParticleSystemSetMesh,
	rows: [{ kind: "section", title: "Particle System Set", rows: [{ kind: "component", component: ParticleSetButton }] }],
};
