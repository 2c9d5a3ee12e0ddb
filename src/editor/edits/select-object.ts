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
	/** Adds it to the selection in the scene tree. */
	add?: boolean;
	/** Turns the viewport to it. */
	focus?: boolean;
}

/** Selects an object in scene tree, gizmo and inspector, synchronously: the next key may be Delete. */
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

/** Selecting a camera also shows its view. */
export function showCameraView({ layout }: EditorWindow, object: object): void {
	if (isCamera(object)) {
		layout.preview.setCameraPreviewActive(object);
	}
}

const isListed = anyOf<{ getScene(): Scene | null }>(isAnyParticleSystem, isSkeleton, isAdvancedDynamicTexture);

/** Removed objects still exist for undo, but belong to no scene. */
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
 * Updates gizmo and inspector after an edit has removed selected objects. Otherwise Delete would remove another object than the
 * gizmo shows.
 */
export function keepSelectionTogether({ layout: { graph, preview, inspector } }: EditorWindow): void {
	const selected = graph.getSelectedNodes().map((row) => row.nodeData);
	const first = selected[0] ?? null;
	const held = preview.gizmo.attachedObject;
	const inspected = inspector.state.editedObject;
	// Clustered lights can be selected, though they are in none of the scene's lists.
	const hasLeft = isRemoved(inspected) && !selected.includes(inspected as GraphObject);

	// A locked object has no gizmo, so its lock may just have changed.
	preview.gizmo.setAttachedObject(held && selected.includes(held) ? held : first);
	if (hasLeft || (held && inspected === held && !selected.includes(held))) {
		inspector.setEditedObject(first);
	}
}
