import type { Layer } from "korvale";
import { isClusteredLightContainer, isNode } from "../../tools/guards/nodes.ts";
import { isNodeLocked, isNodeSerializable, setNodeLocked, setNodeSerializable } from "../../tools/node/metadata.ts";
import { onEditedObservable, registerUndoRedo } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";
import { listUppermost } from "./uppermost.ts";

// The switches in rows of the scene tree and in their menus. Only the uppermost of the selected objects take the new state: it means
// all below them, too, and the parts in closed rows keep their own.

const getSelected = (editor: EditorWindow) => listUppermost(editor.layout.graph.getSelectedNodes().map((row) => row.nodeData));

/** As one undo step. While a game runs, its objects can be switched, too. */
function switchAll<T extends object>(
	objects: readonly T[],
	isOn: boolean,
	read: (object: T) => boolean,
	write: (object: T, isOn: boolean) => void,
) {
	const before = objects.map(read);
	registerUndoRedo({
		objects,
		redo: () => {
			for (const object of objects) {
				write(object, isOn);
			}
		},
		undo: () => {
			for (const [index, object] of objects.entries()) {
				write(object, before[index]!);
			}
		},
		executeRedo: true,
	});
}

/** The right-clicked object decides the new state, all selected nodes take it. */
export function toggleLocked(editor: EditorWindow, object: GraphObject): void {
	const locked = !isNodeLocked(object);
	switchAll(getSelected(editor).filter(isNode), locked, isNodeLocked, (node, locked) => {
		setNodeLocked(node, locked);
		const camera = editor.layout.preview.scene?.activeCamera;
		if (node === camera) {
			locked ? camera.detachControl() : camera.attachControl(true);
		}
	});
}

export function toggleSerializable(editor: EditorWindow, object: GraphObject): void {
	switchAll(getSelected(editor).filter(isNode), !isNodeSerializable(object), isNodeSerializable, setNodeSerializable);
}

/** A click on one of several selected nodes switches them all to the same state. What was clicked is seen afterwards, whatever is above it. */
export function toggleEnabled(editor: EditorWindow, clicked: GraphObject & { isEnabled(): boolean }): void {
	const enabled = !clicked.isEnabled();
	const isSelected = editor.layout.graph.isNodeSelected(clicked);
	const switched = new Set([...(isSelected ? getSelected(editor) : []), ...(isSelected && !enabled ? [] : [clicked])]);
	switchAll(
		[...switched].filter((object) => isNode(object) || isClusteredLightContainer(object)),
		enabled,
		(node) => node.isEnabled(false),
		(node, enabled) => node.setEnabled(enabled),
	);
}

/** This only hides objects while editing. No file stores it, so there is nothing to save. */
export function toggleMenu(layer: Layer): void {
	layer.isEnabled = !layer.isEnabled;
	onEditedObservable.notify({ isShown: false });
}
