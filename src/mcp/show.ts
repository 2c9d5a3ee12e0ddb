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
 * Shows now what the user is to see with the next frame. For tools that ask what is selected. While he types a value, the object
 * that he types it for stays: his next key, such as Delete, would else hit what the agent shows.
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
 * Once a frame, whatever all tools of that frame have to show: each selection is a walk through the tree. While a game runs,
 * tree and inspector belong to the game.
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

/** All that follows edits hears of what a tool has changed. Only a field in which the user types isn't drawn anew. */
export function tellChanged({ layout }: Editor): void {
	noteOtherEdit({ isShown: layout.inspector.isTypedIn });
}

/**
 * For values that an animation or a cinematic may just be changing, and for copies of them: what is written into a preview goes with
 * it. In the end it says that something has changed, as far as it came.
 */
export function changeWithoutPreview<T>(editor: Editor, change: () => T): T {
	onBeforeStepObservable.notify(null);
	try {
		return change();
	} finally {
		tellChanged(editor);
	}
}

/** Shows what a tool has made or changed. */
export function showChanged(editor: Editor, object: GraphObject): void {
	showObject(editor, object);
	tellChanged(editor);
}

/** For what is no row of the tree, and for the scene, whose row says little. */
export function showInInspector(editor: Editor, object: object): void {
	showNext(editor, object, () => editor.layout.inspector.setEditedObject(object));
}

/** To be called after a wait, before anything is made: the user may have opened another scene meanwhile. */
export function checkIsOpen({ layout }: Editor, scene: Scene): void {
	if (layout.preview.scene !== scene) {
		throw new Error("Another scene was opened meanwhile, so nothing was done there.");
	}
}

/** Lets tree and assets browser catch up. A window that shows nothing draws no rows, and nobody waits for those. */
export async function refreshPanels({ layout }: Editor): Promise<void> {
	await Promise.race([layout.graph.refresh(), wait(1000)]);
	void layout.assets.refresh();
}
