import { TransformNode } from "korvale";
import type { ExportedScene } from "./exported-scene.ts";

/** What hangs under a static group never moves, which saves looking at it in every frame. */
export function freezeStaticGroups({ scene }: ExportedScene): void {
	const groups = [...scene.transformNodes, ...scene.meshes].filter(({ metadata }) => metadata?.isStaticGroup);
	for (const node of groups.flatMap((group) => group.getDescendants())) {
		if (node instanceof TransformNode) {
			node.freezeWorldMatrix();
		}
	}
}
