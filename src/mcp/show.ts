import type { Scene } from "korvale";
import { tellFollowers } from "../editor/edits/edit.ts";
import { isPresent } from "../editor/edits/scene-places.ts";
import { selectObject } from "../editor/edits/select-object.ts";
import type { GraphObject } from "../editor/graph-object.ts";
import type { Editor } from "../editor/main.tsx";
import { isDisposed } from "../tools/disposed.ts";
import { isNode } from "../tools/guards/nodes.ts";
import { wait } from "../tools/tools.ts";

let next: (() => void) | null = null;

/** Shows now what the user is to see with the next frame. For tools that ask what is selected. */
export function showNow(): void {
	const show = next;
	next = null;
	show?.();
}

/**
 * Once a frame, whatever all tools of that frame have to show: each selection is a walk through the tree. While a game runs,
 * tree and inspector belong to the game.
 */
function showNext(editor: Editor, object: object, show: () => void): void {
	if (!next) {
		requestAnimationFrame(showNow);
	}
	next = () => {
		const isThere = isNode(object) ? isPresent(editor, object) : !isDisposed(object);
		if (isThere && !editor.layout.preview.play?.canPlayScene) {
			show();
		}
	};
}

/** Selects an object in tree, inspector and viewport, so that the user sees which one an agent means. */
export function showObject(editor: Editor, object: GraphObject): void {
	showNext(editor, object, () => selectObject(editor, object));
}

/** The same for what a tool has made or changed. All that follows edits hears of it. */
export function showChanged(editor: Editor, object: GraphObject): void {
	showObject(editor, object);
	tellFollowers();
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
