import { tellFollowers } from "../editor/edits/edit.ts";
import type { GraphObject } from "../editor/graph-object.ts";
import type { Editor } from "../editor/main.tsx";

/**
 * Lets the user see what a tool has changed: the object is selected in the tree and shows in the inspector, with the gizmo on
 * it when it is new. Tree, shadows and the rest follow with the next frame, once for all tools of that frame. While a game
 * runs, tree and inspector belong to the game.
 */
export function showChanged({ layout }: Editor, object: GraphObject, { gizmo = false } = {}): void {
	tellFollowers();
	if (layout.preview.play?.canPlayScene) {
		return;
	}
	layout.graph.setSelectedNode(object);
	layout.inspector.setEditedObject(object);
	if (gizmo) {
		layout.preview.gizmo.setAttachedObject(object);
	}
}

/** For what is no row of the tree. Null only draws the inspector anew. */
export function showInInspector({ layout }: Editor, object: object | null): void {
	tellFollowers();
	if (object && !layout.preview.play?.canPlayScene) {
		layout.inspector.setEditedObject(object);
	}
}
