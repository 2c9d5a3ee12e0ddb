import type { Node } from "korvale";
import { registerUndoRedo } from "../../../tools/undoredo.ts";
import type { EditorWindow } from "../../editor-window.ts";
import { selectAfterEdit } from "./select-after-edit.ts";
import { takeOut } from "./take-out.ts";
import type { GraphObject } from "./tree-node.ts";

/**
 * Makes objects as one undo entry and selects the first of them. Undo takes them out of the scene and redo brings the
 * very same ones back, so that later edits of them can be redone too. They end when nothing can bring them back.
 */
export function registerCreation(editor: EditorWindow, create: () => GraphObject[]): void {
	let created: GraphObject[] | null = null;
	let putBack: (() => void) | null = null;
	registerUndoRedo({
		executeRedo: true,
		redo: () => {
			created ??= create();
			putBack?.();
			putBack = null;
		},
		undo: () => {
			putBack = takeOut(editor, created ?? []);
		},
		action: () => selectAfterEdit(editor, putBack ? null : (created?.[0] ?? null)),
		onLost: () => {
			if (putBack) {
				for (const object of created ?? []) {
					(object as Node).dispose(); // whatever can be made can end
				}
			}
		},
	});
}
