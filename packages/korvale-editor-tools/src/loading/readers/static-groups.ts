import { TransformNode } from "korvale";
import type { ExportedScene } from "./exported-scene.ts";

/** Children of a static group never move, so their matrices needn't be computed in every frame. */
export function freezeStaticGroups({ scene }: ExportedScene): void {
	const groups = [...scene.transformNodes, ...scene.meshes].filter(({ metadata }) => metadata?.isStaticGroup);
	for (const node of groups.flatMap((group) => group.getDescendants())) {
		if (node instanceof TransformNode) {
			node.freezeWorldMatrix();
		}
	}
}
