/*
 * Gives the selected graph rows a new parent as a single undoable step. The selection is first
 * narrowed by `canMove` and turned into `Move` records, which note the state before anything is
 * changed. The redo and undo closures share these records, so both work on the same nodes even if
 * the selection changes later. Membership of the clustered container is handled apart from
 * ordinary parenting in both directions.
 */
import { ClusteredLightContainer, type Light, type Node, type Scene, TransformNode } from "korvale";
import { isClusteredLightContainer, isLight, isNode } from "../../../tools/guards/nodes.ts";
import { isScene } from "../../../tools/guards/scene.ts";
import { isClusteredLight } from "../../../tools/light/cluster.ts";
import {
	applyNodeParentingConfiguration,
	applyTransformNodeParentingConfiguration,
	getNodeParentingConfiguration,
	type NodeParentingConfiguration,
} from "../../../tools/node/parenting.ts";
import { registerUndoRedo } from "../../../tools/undoredo.ts";
import type { Editor } from "../../main.tsx";

interface Move {
	node: Node;
	before: NodeParentingConfiguration;
	/** The light was held by the clustered container. */
	wasClustered: boolean;
}

/**
 * Moves the selected objects under a node, the scene (the root) or the clustered light container, as one undo entry.
 * With `keepPlace` they stay where they are in the world; otherwise their local values stay.
 */
export function setNewParentForGraphSelectedNodes(editor: Editor, newParent: Node | Scene, keepPlace: boolean): void {
	const { graph, preview } = editor.layout;
	const container = preview.clusteredLightContainer;
	const scene = preview.scene;
	const moves = graph
		.getSelectedNodes()
		.map((row) => row.nodeData)
		.filter(isNode)
		.filter((node) => canMove(editor, node, newParent))
		.map(
			(node): Move => ({
				node,
				before: getNodeParentingConfiguration(node),
				wasClustered: isLight(node) && isClusteredLight(node, editor),
			}),
		);
	if (moves.length === 0 || !scene) {
		return;
	}

	registerUndoRedo({
		executeRedo: true,
		redo: () => {
			// One helper serves all moves of a run; `finally` removes it from the scene even if a
			// move throws.
			const temporary = new TransformNode("tempParent", scene);
			try {
				for (const { node, wasClustered } of moves) {
					if (isClusteredLightContainer(newParent)) {
						newParent.addLight(node as Light);
						continue;
					}
					if (wasClustered) {
						container?.removeLight(node as Light);
					}
					if (keepPlace && !wasClustered) {
						applyTransformNodeParentingConfiguration(node, newParent, temporary);
					} else {
						node.parent = isScene(newParent) ? null : newParent;
					}
				}
			} finally {
				temporary.dispose();
			}
		},
		undo: () => {
			for (const { node, before, wasClustered } of moves) {
				// Compares membership now with membership before, so a light that redo neither
				// added nor took out is left alone.
				if (isLight(node) && wasClustered !== isClusteredLight(node, editor)) {
					wasClustered ? container?.addLight(node) : container?.removeLight(node);
				}
				applyNodeParentingConfiguration(node, before);
			}
		},
	});
	void graph.refresh();
}

function canMove(editor: Editor, node: Node, newParent: Node | Scene): boolean {
	if (node === newParent) {
		return false;
	}
	if (isClusteredLightContainer(newParent)) {
		return isLight(node) && !isClusteredLight(node, editor) && ClusteredLightContainer.IsLightSupported(node);
	}
	// Must come before the parent test: a clustered light without a parent that is moved to the
	// scene would otherwise count as unchanged.
	if (isLight(node) && isClusteredLight(node, editor)) {
		return true;
	}
	const parent = isScene(newParent) ? null : newParent;
	// A node can't go below its own descendant, as that would close a loop. For the scene `parent`
	// is null, so only the first half decides.
	return node.parent !== parent && !parent?.isDescendantOf(node);
}
