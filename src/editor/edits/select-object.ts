import { isCamera, isNode } from "../../tools/guards/nodes.ts";
import { isSprite } from "../../tools/guards/sprites.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";

interface SelectOptions {
	/** It joins the selection of the tree. */
	add?: boolean;
	/** The viewport turns to it. */
	focus?: boolean;
}

/** Selects an object in tree, gizmo and inspector, at once: the next key may be Delete. */
export function selectObject({ layout }: EditorWindow, object: GraphObject, { add = false, focus = false }: SelectOptions = {}): void {
	const { graph, preview, inspector } = layout;
	if (add) {
		graph.addToSelectedNodes(object);
	} else {
		graph.setSelectedNode(object);
	}
	preview.gizmo.setAttachedObject(object);
	inspector.setEditedObject(object);
	if (focus) {
		preview.focusObject(object);
	}
}

/** Whoever clicks on a camera also sees what it sees. */
export function showCameraView({ layout }: EditorWindow, object: object): void {
	if (isCamera(object)) {
		layout.preview.setCameraPreviewActive(object);
	}
}

/**
 * Gizmo and inspector let go of what an edit took from the selection, and take what is still selected. Otherwise Delete
 * would remove another object than the gizmo shows.
 */
export function keepSelectionTogether({ layout: { graph, preview, inspector } }: EditorWindow): void {
	const selected = graph.getSelectedNodes().map((row) => row.nodeData);
	const first = selected[0] ?? null;
	const held = preview.gizmo.attachedObject;
	const inspected = inspector.state.editedObject;
	const hasLeft = isSprite(inspected)
		? !inspected.manager.sprites.includes(inspected)
		: isNode(inspected) && !inspected._isInScene && !selected.includes(inspected);

	// A locked object has no gizmo, and an unlocked one has it again.
	preview.gizmo.setAttachedObject(held && selected.includes(held) ? held : first);
	if (hasLeft || (held && inspected === held && !selected.includes(held))) {
		inspector.setEditedObject(first);
	}
}
