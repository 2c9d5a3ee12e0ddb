import type { Node } from "korvale";
import { isAbstractMesh, isNode } from "../../tools/guards/nodes.ts";
import { Belongings } from "../../tools/node/belongings.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";
import { runEdit } from "./edit.ts";
import { selectObject } from "./select-object.ts";
import { takeOut } from "./take-out.ts";

/**
 * Makes objects as one step of the history and selects the first of them. Undo takes them out of the scene and redo brings
 * the very same ones back, so that later edits of them can be redone too. They end when nothing can bring them back.
 */
export function createObjects(editor: EditorWindow, create: () => GraphObject[]): void {
	const created: GraphObject[] = [];
	let putBack: (() => void) | null = null;
	let isThere = false;
	runEdit({
		objects: created,
		redo: () => {
			if (putBack) {
				putBack();
			} else {
				created.push(...create());
			}
			isThere = true;
		},
		undo: () => {
			putBack = takeOut(editor, created);
			isThere = false;
		},
		action: () => isThere && created[0] && selectObject(editor, created[0]),
		onLost: () => isThere || disposeAll(editor, created),
	});
}

/** With the materials, pictures and skeletons that came along: a model can bring many. */
function disposeAll({ layout: { preview } }: EditorWindow, objects: readonly GraphObject[]) {
	const nodes = objects.filter(isNode).flatMap((node) => [node, ...node.getDescendants()]);
	const belongings = new Belongings(new Set(nodes), nodes.filter(isAbstractMesh));
	for (const object of objects) {
		(object as Node).dispose(); // whatever can be made can end
	}
	if (preview.scene) {
		belongings.dispose(preview.scene);
	}
}
