import type { Node } from "korvale";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isCollisionInstancedMesh, isInstancedMesh, isMesh, isNode } from "../tools/guards/nodes.ts";
import { isNodeVisibleInGraph } from "../tools/node/metadata.ts";
import { clonePart } from "./clone.ts";
import { type Copies, hasCopiedJoints, tieCopies } from "./copies.ts";
import { getKind } from "./index.ts";
import { getCollisionMeshFor } from "./mesh/collision.ts";

// Copies of meshes are instances, while clones (clone.ts) have vertices and materials of their own.

/** Adds several copies of a node with everything below it, at the same position. Fewer if some can't be copied. */
export function copyNode(editor: EditorWindow, node: Node, count: number): Node[] {
	const clones: object[] = [];
	const made = Array.from({ length: count }, () => {
		const copies: Copies = new Map();
		const clone = cloneWithChildren(editor, node, { roots: new Set([node]), clones, copies });
		tieCopies(copies);
		return clone;
	});
	addCollisionShapes(clones);
	return made.filter(isNode);
}

/** Gives each new instance of a mesh a collision shape. That is only computed once for each mesh. */
export function addCollisionShapes(clones: readonly object[]) {
	for (const mesh of new Set(clones.filter(isInstancedMesh).map((instance) => instance.sourceMesh))) {
		getCollisionMeshFor(mesh)?.addMissingInstances(mesh);
	}
}

interface Copying {
	/** What is copied, with everything below it. */
	roots: ReadonlySet<object>;
	clones: object[];
	copies: Copies;
}

/** If a node can't be cloned (a link to another scene), nothing below it is copied either. */
export function cloneWithChildren(editor: EditorWindow, object: object, copying: Copying): object | null {
	const { roots, clones, copies } = copying;
	const children = isNode(object) ? object.getChildren(isCopied) : [];
	// An instance of a figure's skin would move with its source, and leave what hangs on the copied joints behind.
	const copy = isMesh(object) && hasCopiedJoints(object.skeleton, roots) ? undefined : getKind(object)?.copy;
	const clone = copy
		? (copy as (object: object) => object | null)(object) // of the same kind as the object
		: clonePart(editor, object, { doNotCloneChildren: true, shareGeometry: true }, copies);
	if (!clone) {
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
