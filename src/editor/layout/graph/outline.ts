import type { AbstractMesh, SelectionOutlineLayer } from "korvale";
import { isAbstractMesh, isNode } from "../../../tools/guards/nodes.ts";
import type { GraphObject } from "../../graph-object.ts";

/** The root of an imported model, like a group, has no shape: what is below it shows where it is. */
function listShapes(object: GraphObject): AbstractMesh[] {
	const own = isAbstractMesh(object) ? [object] : [];
	return isNode(object) && !own[0]?.geometry ? [...own, ...object.getChildMeshes()] : own;
}

/** Outlines in the viewport what is selected in the tree. */
export function outlineObjects(layer: SelectionOutlineLayer | undefined, objects: readonly GraphObject[]): void {
	layer?.clearSelection();
	for (const mesh of objects.flatMap(listShapes)) {
		layer?.addSelection(mesh);
	}
}
