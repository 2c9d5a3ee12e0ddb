import type { NodeParticleSystemSetMesh } from "../../../../kinds/particles/node-particle-system-set-mesh.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { GraphButton } from "../graph-button.tsx";

/** Copies of an effect share the `id` of its file. */
export function ParticleSetButton({ object }: { editor: EditorWindow; object: NodeParticleSystemSetMesh }) {
	const isOf = ({ id }: Record<string, unknown>) => id === object.nodeParticleSystemSet?.id;
	return (
		<GraphButton
			file={{ kind: "nodeParticleSystemSet", window: "nodeParticleSystemSet", customType: "KORVALE.NodeParticleSystemSet", isOf }}
		/>
	);
}
