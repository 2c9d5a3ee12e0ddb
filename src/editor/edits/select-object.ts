import type { Scene } from "korvale";
import { getKind } from "../../kinds/index.ts";
import { anyOf } from "../../tools/guards/class-name.ts";
import { isCamera, isNode, isSkeleton } from "../../tools/guards/nodes.ts";
import { isAnyParticleSystem } from "../../tools/guards/particles.ts";
import { isSprite } from "../../tools/guards/sprites.ts";
import { isAdvancedDynamicTexture } from "../../tools/guards/texture.ts";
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

const isListed = anyOf<{ getScene(): Scene | null }>(isAnyParticleSystem, isSkeleton, isAdvancedDynamicTexture);

/** What was removed lives on, for undo, but belongs to no scene any more. */
function isRemoved(object: unknown): boolean {
	if (isSprite(object)) {
		return !object.manager.sprites.includes(object);
	}
	if (isNode(object)) {
		return !object._isInScene;
	}
	const scene = isListed(object) ? object.getScene() : null;
	return (
		scene !== null &&
		getKind(object)
			?.list?.(scene)
			.includes(object as object) === false
	);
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
	// Lights of the cluster are in no list, but are selected.
	const hasLeft = isRemoved(inspected) && !selected.includes(inspected as GraphObject);

	// A locked object has no gizmo, and an unlocked one has it again.
	preview.gizmo.setAttachedObject(held && selected.includes(held) ? held : first);
	if (hasLeft || (held && inspected === held && !selected.includes(held))) {
		inspector.setEditedObject(first);
	}
}
