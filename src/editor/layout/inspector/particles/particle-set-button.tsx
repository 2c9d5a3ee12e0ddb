/*
 * Passes the id of the mesh's particle set to the button for its graph; without a set the number
 * is undefined.
 */
import type { NodeParticleSystemSetMesh } from "../../../../kinds/particles/node-particle-system-set-mesh.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { GraphButton } from "../graph-button.tsx";

export function ParticleSetButton({ object }: { editor: EditorWindow; object: NodeParticleSystemSetMesh }) {
	const number = object.nodeParticleSystemSet?.id;
	return (
		<GraphButton
			file={{ kind: "nodeParticleSystemSet", window: "nodeParticleSystemSet", customType: "KORVALE.NodeParticleSystemSet", number }}
		/>
	);
}
