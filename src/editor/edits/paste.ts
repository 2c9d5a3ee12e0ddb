import type { Node, PlainRecord } from "korvale";
import { clonePart, tellLinkStays } from "../../kinds/clone.ts";
import { type Copies, hasCopiedJoints, tieCopies } from "../../kinds/copies.ts";
import { getKind } from "../../kinds/index.ts";
import { getCollisionMeshFor } from "../../kinds/mesh/collision.ts";
import { isCollisionInstancedMesh, isInstancedMesh, isMesh, isNode } from "../../tools/guards/nodes.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { carry } from "../../tools/node/parent-space.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";
import { createObjects } from "./create-objects.ts";
import { runEdit } from "./edit.ts";
import { createMove, isAround, runMove } from "./move-nodes.ts";
import { fitParticles } from "./own-particles.ts";
import { listChosen, listUppermost } from "./uppermost.ts";

/** Moves cut nodes under the target, or to the top level. */
export function pasteCutNodes(editor: EditorWindow, cut: readonly Node[], target: Node | null, keepWorldTransform: boolean): void {
	const nodes = listChosen(cut.filter((node) => !isAround(node, target)));
	if (nodes.length > 0) {
		runEdit(createMove(editor, nodes, target, keepWorldTransform));
	}
}

/** Adds several copies of a node with everything below it, at the same position. Fewer if some can't be copied. */
export function copyNode(editor: EditorWindow, node: Node, count: number): Node[] {
	const clones: GraphObject[] = [];
	const made = Array.from({ length: count }, () => {
		const copies: Copies = new Map();
		const clone = cloneWithChildren(editor, node, { roots: new Set([node]), clones, copies });
		tieCopies(copies);
		return clone;
	});
	addCollisionShapes(clones);
	return made.filter(isNode);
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
				if (!parent || !isNode(clone)) {
					continue;
				}
				if (keepWorldTransform) {
					carry(clone, parent);
				} else {
					clone.parent = parent;
				}
			}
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

/** Gives each new instance of a mesh a collision shape. That is only computed once for each mesh. */
function addCollisionShapes(clones: readonly GraphObject[]) {
	for (const mesh of new Set(clones.filter(isInstancedMesh).map((instance) => instance.sourceMesh))) {
		getCollisionMeshFor(mesh)?.addMissingInstances(mesh);
	}
}

interface Copying {
	/** What is copied, with everything below it. */
	roots: ReadonlySet<GraphObject>;
	clones: GraphObject[];
	copies: Copies;
}

/** If a node can't be cloned (a link to another scene), nothing below it is copied either. */
function cloneWithChildren(editor: EditorWindow, object: GraphObject, copying: Copying): GraphObject | null {
	const { roots, clones, copies } = copying;
	const children = isNode(object) ? object.getChildren(isCopied) : [];
	// An instance of a figure's skin would move with its source, and leave what hangs on the copied joints behind.
	const copy = isMesh(object) && hasCopiedJoints(object.skeleton, roots) ? undefined : getKind(object)?.copy;
	const clone = copy
		? (copy as (object: GraphObject) => GraphObject | null)(object) // of the same kind as the object
		: clonePart(editor, object, { doNotCloneChildren: true, shareGeometry: true }, copies);
	if (!clone) {
		if (isNode(object) && getKind(object)?.isClosed) {
			tellLinkStays(editor, object);
		}
		return null;
	}
	if (isNode(object) && isNode(clone)) {
		copies.set(object, clone);
	}
	clones.push(clone);
	for (const child of children) {
		const childClone = cloneWithChildren(editor, child, copying);
		if (isNode(childClone) && isNode(clone)) {
			childClone.parent = clone;
		}
	}
	return clone;
}

/** The rest is created automatically: collision shapes of instances, the planes of sprite maps, and levels of detail. */
const isCopied = (child: Node): boolean =>
	isNode(child) && !isCollisionInstancedMesh(child) && isNodeVisibleInGraph(child) && !(isMesh(child) && child._masterMesh);
