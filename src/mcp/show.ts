import type { Scene } from "korvale";
import { isPresent } from "../editor/edits/scene-order.ts";
import { selectObject } from "../editor/edits/select-object.ts";
import type { GraphObject } from "../editor/graph-object.ts";
import type { Editor } from "../editor/main.tsx";
import { isGameRunning } from "../tools/activity.ts";
import { isDisposed } from "../tools/disposed.ts";
import { isNode } from "../tools/guards/nodes.ts";
import { wait } from "../tools/tools.ts";
import { noteOtherEdit, onBeforeStepObservable } from "../tools/undoredo.ts";

let next: (() => void) | null = null;

/**
 * Shows now what would otherwise be shown with the next frame, for tools that return the selection. While the user types a value,
 * its object stays selected: the next key, such as Delete, would otherwise apply to the agent's object.
 */
export function showNow({ layout }: Editor): void {
	if (!layout.inspector.isTypedIn) {
		const show = next;
		next = null;
		show?.();
	}
}

function showWhenFree(editor: Editor): void {
	showNow(editor);
	if (next) {
		requestAnimationFrame(() => showWhenFree(editor));
	}
}

/**
 * Once a frame for all tools of that frame: each selection walks through the tree. While a game runs, the tree and the inspector
 * show the game.
 */
function showNext(editor: Editor, object: object, show: () => void): void {
	if (!next) {
		requestAnimationFrame(() => showWhenFree(editor));
	}
	next = () => {
		const isThere = isNode(object) ? isPresent(editor, object) : !isDisposed(object);
		if (isThere && !isGameRunning()) {
			show();
		}
	};
}

/** Selects an object in tree, inspector and viewport, so that the user sees which one an agent means. */
export function showObject(editor: Editor, object: GraphObject): void {
	showNext(editor, object, () => selectObject(editor, object));
}

/** Notifies everything that follows edits of a tool's change. Only a field in which the user types is not redrawn. */
export function tellChanged({ layout }: Editor): void {
	noteOtherEdit({ isShown: layout.inspector.isTypedIn });
}

/**
 * For values that an animation or a cinematic may be previewing, and for copies of them: a value that is set during a preview is
 * lost when the preview ends. Notifies of the change at the end, even if `work` fails halfway.
 */
export function changeWithoutPreview<T>(editor: Editor, change: () => T): T {
	onBeforeStepObservable.notify(null);
	try {
		return change();
	} finally {
		tellChanged(editor);
	}
}

/** Shows what a tool has created or changed. */
export function showChanged(editor: Editor, object: GraphObject): void {
	showObject(editor, object);
	tellChanged(editor);
}

/** For objects without a row in the tree, and for the scene, whose row says little. */
export function showInInspector(editor: Editor, object: object): void {
	showNext(editor, object, () => editor.layout.inspector.setEditedObject(object));
}

/** To be called after a wait, before anything is created: the user may have opened another scene meanwhile. */
export function checkIsOpen({ layout }: Editor, scene: Scene): void {
	if (layout.preview.scene !== scene) {
		throw new Error("Another scene was opened meanwhile, so nothing was done there.");
	}
}

/** Refreshes the tree and the assets browser. Waits a second at most, since a hidden window draws no rows. */
export async function refreshPanels({ layout }: Editor): Promise<void> {
	await Promise.race([layout.graph.refresh(), wait(1000)]);
	void layout.assets.refresh();
}
