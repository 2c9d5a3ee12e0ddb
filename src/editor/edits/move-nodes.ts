import type { Light, Node, Scene } from "korvale";
import { isClusteredLightContainer, isLight } from "../../tools/guards/nodes.ts";
import { isScene } from "../../tools/guards/scene.ts";
import { canBeClustered, isClusteredLight } from "../../tools/light/cluster.ts";
import { carry, whyDistorted, writeInSpaceOf } from "../../tools/node/parent-space.ts";
import { applyNodeParentingConfiguration, getNodeParentingConfiguration } from "../../tools/node/parenting.ts";
import { reasonOf } from "../../tools/reason.ts";
import { toast } from "../../ui/toaster.tsx";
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
				const present = nodes.filter((node) => !node.isDisposed());
				tellDistorted(present.filter((node) => moveNode(editor, node, newParent, keepWorldTransform)));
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

/** Returns whether the node has another form now. */
function moveNode(editor: EditorWindow, node: Node, newParent: NewParent, keepsPlace: boolean): boolean {
	if (isClusteredLightContainer(newParent)) {
		newParent.addLight(node as Light); // it rejects all others
		return false;
	}
	if (isLight(node) && isClusteredLight(node, editor)) {
		editor.layout.preview.clusteredLightContainer?.removeLight(node);
		keepsPlace = false;
	}
	const parent = isScene(newParent) ? null : newParent;
	return hang(node, parent, keepsPlace);
}

/** Returns whether the node has another form now though it should have kept it. */
export function hang(node: Node, parent: Node | null, keepsPlace: boolean): boolean {
	if (keepsPlace) {
		return carry(node, parent);
	}
	node.parent = parent;
	return false;
}

export function tellDistorted(nodes: readonly Node[]): void {
	if (nodes.length > 0) {
		toast.warning(`${nodes.length === 1 ? `"${nodes[0]!.name}" has` : `${nodes.length} objects have`} another form now`, {
			description: `${whyDistorted} Undo, and group them below a "Transform Node" instead.`,
		});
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
