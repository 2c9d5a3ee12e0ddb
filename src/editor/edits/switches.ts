import type { Layer, Node } from "korvale";
import { isClusteredLightContainer, isNode } from "../../tools/guards/nodes.ts";
import { isNodeLocked, isNodeSerializable, setNodeLocked, setNodeSerializable } from "../../tools/node/metadata.ts";
import { onEditedObservable } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";
import { tellFollowers } from "./edit.ts";

// The switches in rows of the scene tree and in their menus. They have no undo steps, since the same click reverts them.

function getSelectedSceneNodes(editor: EditorWindow): Node[] {
	return editor.layout.graph
		.getSelectedNodes()
		.map((row) => row.nodeData)
		.filter(isNode);
}

/** The right-clicked object decides the new state, all selected nodes take it. */
export function toggleLocked(editor: EditorWindow, object: GraphObject): void {
	const locked = !isNodeLocked(object);
	const camera = editor.layout.preview.scene?.activeCamera;
	const nodes = getSelectedSceneNodes(editor);
	for (const node of nodes) {
		setNodeLocked(node, locked);
		if (node === camera) {
			locked ? camera.detachControl() : camera.attachControl(true);
		}
	}
	tellFollowers(object);
}

export function toggleSerializable(editor: EditorWindow, object: GraphObject): void {
	const serializable = !isNodeSerializable(object);
	const nodes = getSelectedSceneNodes(editor);
	for (const node of nodes) {
		setNodeSerializable(node, serializable);
	}
	tellFollowers(object);
}

/** A click on one of several selected nodes switches them all to the same state. */
export function toggleEnabled(editor: EditorWindow, clicked: GraphObject & { isEnabled(): boolean }): void {
	const enabled = !clicked.isEnabled();
	const selected = editor.layout.graph.getSelectedNodes().map((row) => row.nodeData);
	const switched = (selected.includes(clicked) ? selected : [clicked]).filter(
		(object) => isNode(object) || isClusteredLightContainer(object),
	);
	for (const node of switched) {
		node.setEnabled(enabled);
	}
	tellFollowers(clicked);
}

/** This only hides objects while editing. No file stores it, so there is nothing to save. */
export function toggleMenu(layer: Layer): void {
	layer.isEnabled = !layer.isEnabled;
	onEditedObservable.notify({ isShown: false });
}
