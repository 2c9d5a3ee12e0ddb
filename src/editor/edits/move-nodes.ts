import type { Light, Node, Scene } from "korvale";
import { isClusteredLightContainer, isLight } from "../../tools/guards/nodes.ts";
import { isScene } from "../../tools/guards/scene.ts";
import { canBeClustered, isClusteredLight } from "../../tools/light/cluster.ts";
import { carry, writeInSpaceOf } from "../../tools/node/parent-space.ts";
import { applyNodeParentingConfiguration, getNodeParentingConfiguration } from "../../tools/node/parenting.ts";
import { reasonOf } from "../../tools/reason.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { Edit } from "./edit.ts";
import { rememberOrder } from "./scene-order.ts";

/** Where nodes can go: under a node, to the root (the scene, or null), or into the clustered light container. */
export type NewParent = Node | Scene | null;

/**
 * Moves nodes to another parent. With `keepWorldTransform` they keep their place in the world, otherwise their local values. Undo
 * also restores their order among the siblings.
 */
export function createMove(editor: EditorWindow, nodes: readonly Node[], newParent: NewParent, keepWorldTransform: boolean): Edit {
	const putBack = rememberOrder(editor, nodes);
	let before: ReturnType<typeof getNodeParentingConfiguration>[] = [];
	return {
		objects: nodes,
		redo: () => {
			// Only now have previews of animations and cinematics restored the user's transforms.
			before = nodes.map(getNodeParentingConfiguration);
			runMove(editor, () => {
				if (newParent && !isScene(newParent) && newParent.isDisposed()) {
					return;
				}
				for (const node of nodes) {
					if (!node.isDisposed()) {
						moveNode(editor, node, newParent, keepWorldTransform);
					}
				}
			});
		},
		undo: () => {
			putBack();
			for (const [index, node] of nodes.entries()) {
				if (!node.isDisposed()) {
					const { parent, ...values } = before[index]!;
					writeInSpaceOf(parent, node, () => applyNodeParentingConfiguration(node, { ...values, parent: node.parent }));
				}
			}
		},
	};
}

function moveNode(editor: EditorWindow, node: Node, newParent: NewParent, keepsPlace: boolean) {
	if (isClusteredLightContainer(newParent)) {
		newParent.addLight(node as Light); // it rejects all others
		return;
	}
	if (isLight(node) && isClusteredLight(node, editor)) {
		editor.layout.preview.clusteredLightContainer?.removeLight(node);
		keepsPlace = false;
	}
	const parent = isScene(newParent) ? null : newParent;
	if (keepsPlace) {
		carry(node, parent);
	} else {
		node.parent = parent;
	}
}

/** A node can't become its own descendant. */
export const isAround = (node: Node, target: NewParent): boolean =>
	target !== null && !isScene(target) && (target === node || target.isDescendantOf(node));

/** Whether the move would change anything, and may be done. */
export function canMove(editor: EditorWindow, node: Node, newParent: NewParent): boolean {
	const isClustered = isLight(node) && isClusteredLight(node, editor);
	if (isClusteredLightContainer(newParent)) {
		return isLight(node) && !isClustered && canBeClustered(node);
	}
	const parent = isScene(newParent) ? null : newParent;
	return !isAround(node, parent) && (isClustered || node.parent !== parent);
}

/** After an error, what was moved already stays moved. */
export function runMove(editor: EditorWindow, run: () => void): void {
	try {
		run();
	} catch (error) {
		editor.layout.console.error(`Not all objects could be moved or copied: ${reasonOf(error)}`);
	}
}
