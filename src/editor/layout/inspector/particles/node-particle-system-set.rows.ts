import type { NodeParticleSystemSetMesh } from "../../../../kinds/particles/node-particle-system-set-mesh.ts";
import { isNodeParticleSystemSetMesh } from "../../../../tools/guards/particles.ts";
import { nameRow, positionRow, rotationRow, scalingRow } from "../common-rows.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { ParticleSetButton } from "./particle-set-button.tsx";

/** Effects that a graph describes. What they have in common with other meshes stands above. */
export const inspector: ObjectInspector<NodeParticleSystemSetMesh> = {
	accepts: isNodeParticleSystemSetMesh,
	rows: [
		{ kind: "section", title: "Common", rows: [nameRow] },
		{ kind: "section", title: "Transforms", rows: [positionRow, rotationRow, scalingRow] },
		{ kind: "section", title: "Particle System Set", rows: [{ kind: "component", component: ParticleSetButton }] },
		scriptsRow,
	],
};
