/*
 * Sorts the selection into nodes that may move and objects that the new parent can own, and
 * changes both within one edit. The nodes go through createMove, while owned objects get the new
 * parent written to their owner property, and fitParticles returns how to revert its part.
 */
import type { Node, PlainRecord, Scene } from "korvale";
import { getKind } from "../../kinds/index.ts";
import { isNode } from "../../tools/guards/nodes.ts";
import { toast } from "../../ui/toaster.tsx";
import type { EditorWindow } from "../editor-window.ts";
import { runEdit } from "./edit.ts";
import { canMove, createMove, isAround } from "./move-nodes.ts";
import { fitParticles } from "./own-particles.ts";
import { listChosen } from "./uppermost.ts";

let isShiftKnown = false;

/**
 * Moves the selected objects under a node, the scene (the top level) or the clustered light container, as one undo step. Particle
 * systems and the like have no parent: a mesh becomes their new owner instead.
 */
export function setNewParentForGraphSelectedNodes(editor: EditorWindow, newParent: Node | Scene, keepWorldTransform: boolean): void {
	const { graph, preview } = editor.layout;
	const selected = listChosen(
		graph
			.getSelectedNodes()
			.map((row) => row.nodeData)
			.filter((object) => !isNode(object) || !isAround(object, newParent)),
	);
	const nodes = selected.filter(isNode).filter((node) => canMove(editor, node, newParent));
	const owned = selected.flatMap((object) => {
		const { owner } = getKind(object) ?? {};
		return owner?.accepts(newParent) ? [{ object: object as PlainRecord, property: owner.property }] : [];
	});
	// Read before the edit, because redo overwrites the property and undo needs the first owners.
	const owners = owned.map(({ object, property }) => object[property]);
	if (!preview.scene || nodes.length + owned.length === 0) {
		return;
	}
	const move = createMove(editor, nodes, newParent, keepWorldTransform);
	let refit: (() => void)[] = [];
	// Forces new world matrices, since cached ones could still show the place before the move.
	const readPlaces = () => nodes.map((node) => node.computeWorldMatrix(true).asArray().join());
	const before = readPlaces().join();
	runEdit({
		objects: [...nodes, ...owned.map(({ object }) => object)],
		redo: () => {
			move.redo();
			refit = owned.map(({ object, property }) => {
				const former = object[property];
				object[property] = newParent;
				return fitParticles(object, former, newParent as Node); // accepted as an owner
			});
		},
		undo: () => {
			move.undo();
			for (const fitFormer of refit) {
				fitFormer();
			}
			for (const [index, { object, property }] of owned.entries()) {
				object[property] = owners[index];
			}
		},
	});
	// Only the places of nodes are compared. For example, a node at x = 1 below a parent at x = 5
	// is seen at 6; dropped at the top level it lands at 1, so the hint appears, once for as long
	// as this module stays loaded.
	if (!keepWorldTransform && !isShiftKnown && before !== readPlaces().join()) {
		isShiftKnown = true;
		toast.info("Here, objects keep their position relative to their parent.", {
			description: "Hold Shift while dropping them, and they stay where they are.",
		});
	}
}
