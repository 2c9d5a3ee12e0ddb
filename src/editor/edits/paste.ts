import type { Node, PlainRecord } from "korvale";
import { type Copies, tieCopies } from "../../kinds/copies.ts";
import { addCollisionShapes, cloneWithChildren } from "../../kinds/copy-node.ts";
import { getKind } from "../../kinds/index.ts";
import { isNode } from "../../tools/guards/nodes.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";
import { createObjects } from "./create-objects.ts";
import { runEdit } from "./edit.ts";
import { createMove, hang, isAround, runMove, tellDistorted } from "./move-nodes.ts";
import { fitParticles } from "./own-particles.ts";
import { listChosen, listUppermost } from "./uppermost.ts";

/** Moves cut nodes under the target, or to the top level. */
export function pasteCutNodes(editor: EditorWindow, cut: readonly Node[], target: Node | null, keepWorldTransform: boolean): void {
	const nodes = listChosen(cut.filter((node) => !isAround(node, target)));
	if (nodes.length > 0) {
		runEdit(createMove(editor, nodes, target, keepWorldTransform));
	}
}

/**
 * Adds clones of the objects, with all below them, under the target, or beside their sources without one. If the target itself was
 * copied, they also go there: below it, the next paste would copy them along. `parentOf` tells where removed sources were.
 */
export function pasteCopies(
	editor: EditorWindow,
	copied: readonly GraphObject[],
	target: Node | null,
	keepWorldTransform: boolean,
	parentOf: (source: GraphObject) => Node | null = () => null,
): void {
	if (!copied.some((object) => isNode(object) || getKind(object)?.clone)) {
		return; // an empty step would end redo
	}
	createObjects(editor, () => {
		const clones: GraphObject[] = [];
		const copies: Copies = new Map();
		const distorted: Node[] = [];
		const roots = new Set(listUppermost(copied));
		const parent = target && copied.includes(target) ? null : target;
		runMove(editor, () => {
			for (const object of roots) {
				const { owner } = getKind(object) ?? {};
				if (owner && !owner.accepts(target)) {
					continue;
				}
				const clone = cloneWithChildren(editor, object, { roots, clones, copies });
				if (owner && clone) {
					(clone as PlainRecord)[owner.property] = target;
					fitParticles(clone, (object as PlainRecord)[owner.property], target);
				}
				if (isNode(clone)) {
					clone.parent = parentOf(object) ?? clone.parent;
				}
				if (parent && isNode(clone) && hang(clone, parent, keepWorldTransform)) {
					distorted.push(clone);
				}
			}
			tellDistorted(distorted);
		});
		// Copied together with the object that it belongs to, it belongs to the copy of that.
		for (const object of copied.filter((object) => !roots.has(object))) {
			const { owner } = getKind(object) ?? {};
			const holder = owner && copies.get((object as PlainRecord)[owner.property]);
			const clone = holder && owner.accepts(holder) ? cloneWithChildren(editor, object, { roots, clones, copies }) : null;
			if (owner && clone) {
				(clone as PlainRecord)[owner.property] = holder;
			}
		}
		addCollisionShapes(clones);
		tieCopies(copies);
		return clones;
	});
}
