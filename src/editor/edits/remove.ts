import type { InstancedMesh } from "korvale";
import { getKind } from "../../kinds/index.ts";
import { isMesh, isNode } from "../../tools/guards/nodes.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { listUsedByUndone } from "../../tools/scene/contents.ts";
import { toast } from "../../ui/toaster.tsx";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";
import { disposeAll } from "./create-objects.ts";
import { type Edit, runEdit } from "./edit.ts";
import { takeOut } from "./take-out.ts";
import { listChosen, listUppermost } from "./uppermost.ts";

/** Removes the objects selected in the scene tree, with everything that depends on them. */
export function removeNodes(editor: EditorWindow): void {
	const selected = editor.layout.graph.getSelectedNodes().map((row) => row.nodeData);
	const objects = listChosen(selected.filter((object) => !getKind(object)?.isOnly));
	const loss = removeObjects(editor, objects);
	if (loss) {
		toast.info(loss);
	}
}

/** Instances of these meshes, and of meshes below them, that are elsewhere in the scene. */
export function listInstancesElsewhere(objects: readonly GraphObject[]): InstancedMesh[] {
	const nodes = new Set(objects.filter(isNode).flatMap((node) => [node, ...node.getDescendants(false)]));
	return [...nodes].flatMap((node) => (isMesh(node) ? node.instances : [])).filter((instance) => !nodes.has(instance));
}

/** Removes objects as one undo step. Returns a message about instances elsewhere that were removed, too; empty if there are none. */
export function removeObjects(
	editor: EditorWindow,
	objects: readonly GraphObject[],
	{ isFromElsewhere, batch }: Pick<Edit, "isFromElsewhere" | "batch"> = {},
): string {
	const { graph, preview, inspector } = editor.layout;
	const scene = preview.scene;
	if (!scene || objects.length === 0) {
		return "";
	}
	const instances = listInstancesElsewhere(objects);
	const taken: object[] = [];
	let putBack = () => {};
	runEdit({
		objects,
		kept: taken,
		redo: () => {
			putBack = takeOut(editor, objects, taken);
		},
		undo: () => putBack(),
		onFinal() {
			const usedByUndone = listUsedByUndone();
			disposeAll(
				editor,
				taken.filter((object): object is GraphObject => !usedByUndone.has(object)),
			);
		},
		isFromElsewhere,
		batch,
		action: () => {
			if (isFromElsewhere) {
				return;
			}
			// When this runs for an undo or redo, something else may be selected.
			const selected = graph.getSelectedNodes()[0]?.nodeData ?? null;
			preview.gizmo.setAttachedObject(selected);
			inspector.setEditedObject(selected ?? scene);
		},
	});

	return describeLoss(instances, "you removed", "Undo");
}

/** Pasted copies are instances, which isn't visible, and they may be out of view. Empty if all are still in the scene. */
export function describeLoss(instances: readonly InstancedMesh[], action: string, remedy: "Undo" | "Redo"): string {
	const gone = listUppermost(instances.filter((instance) => !instance._isInScene));
	const others = gone.flatMap((instance) => instance.getDescendants(false, isNodeVisibleInGraph)).length;
	const lost = gone.length === 1 ? "An instance" : `${gone.length} instances`;
	const below = others === 0 ? "" : others === 1 ? ", with an object below" : `, with ${others} objects below`;
	return gone.length > 0 ? `${lost} of what ${action} went with it${below}. ${remedy} brings all of it back.` : "";
}
