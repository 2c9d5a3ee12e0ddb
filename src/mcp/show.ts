import type { Scene } from "korvale";
import { isPresent } from "../editor/edits/scene-order.ts";
import { selectObject } from "../editor/edits/select-object.ts";
import type { GraphObject, NamedObject } from "../editor/graph-object.ts";
import type { Editor } from "../editor/main.tsx";
import { isGameRunning } from "../tools/activity.ts";
import { isDisposed } from "../tools/disposed.ts";
import { isNode } from "../tools/guards/nodes.ts";
import { wait, waitNextAnimationFrame } from "../tools/tools.ts";
import { noteOtherEdit, onBeforeStepObservable } from "../tools/undoredo.ts";

interface Selection {
	object: object;
	select(): void;
	/** The agent has asked for it, so it may replace what the user has selected. */
	isWanted: boolean;
}

let next: Selection | null = null;

/** The ids of what tools have selected, until the user goes on with it. A model that is read again keeps its id. */
const selectedByTools = new Set<unknown>();

const idOf = (object: unknown) => (object as Partial<NamedObject>).id; // the scene has none

/** What is selected belongs to the user once they click in a panel that shows it. Returns a function to stop. */
export function followClicks(): () => void {
	const listening = new AbortController();
	const claim = ({ target }: Event) => {
		if (!isGameRunning() && (target as Element).closest("[data-shows-selection]")) {
			selectedByTools.clear();
		}
	};
	window.addEventListener("pointerdown", claim, { signal: listening.signal, capture: true });
	return () => listening.abort();
}

/** Whether the user has selected something. Their next key, such as Delete, must not apply to an agent's object. */
function hasUserSelected({ layout: { graph, inspector, preview } }: Editor): boolean {
	const { editedObject } = inspector.state;
	const inspected = editedObject && editedObject !== preview.scene ? [editedObject] : [];
	return [...graph.getSelectedNodes().map(({ nodeData }) => nodeData), ...inspected].some((object) => !selectedByTools.has(idOf(object)));
}

/**
 * Selects now what would otherwise be selected with the next frame, for tools that return the selection. While the user works
 * in the inspector, its object stays selected.
 */
export function showNow(editor: Editor): void {
	if (!next || editor.layout.inspector.isInUse) {
		return;
	}
	const { object, select, isWanted } = next;
	next = null;
	const isThere = isNode(object) ? isPresent(editor, object) : !isDisposed(object);
	// While a game runs, the tree and the inspector show the game.
	if (isThere && !isGameRunning() && (isWanted || !hasUserSelected(editor))) {
		selectedByTools.add(idOf(object));
		select();
	}
}

function showWhenFree(editor: Editor): void {
	showNow(editor);
	if (next) {
		requestAnimationFrame(() => showWhenFree(editor));
	}
}

/** Once a frame for all tools of that frame: each selection walks through the tree. */
function showNext(editor: Editor, object: object, select: () => void, isWanted = false): void {
	if (!next) {
		requestAnimationFrame(() => showWhenFree(editor));
	}
	next = { object, select, isWanted: isWanted || next?.isWanted === true };
}

/** Selects an object in tree, inspector and viewport, so that the user sees what an agent works on. */
export function showObject(editor: Editor, object: GraphObject, options?: { isWanted: boolean }): void {
	showNext(editor, object, () => selectObject(editor, object), options?.isWanted);
}

/** Notifies everything that follows edits of a tool's change. */
export const tellChanged = (): void => noteOtherEdit({ isFromElsewhere: true });

/**
 * For values that an animation or a cinematic may be previewing, and for copies of them: a value that is set during a preview is
 * lost when the preview ends. Notifies of the change at the end, even if `work` fails halfway.
 */
export function changeWithoutPreview<T>(change: () => T): T {
	onBeforeStepObservable.notify(null);
	try {
		return change();
	} finally {
		tellChanged();
	}
}

/** Shows what a tool has created or changed. */
export function showChanged(editor: Editor, object: GraphObject): void {
	showObject(editor, object);
	tellChanged();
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

/** Waits for the frame that shows all changes so far, but a second at most: a hidden window has none. Then refreshes the assets browser. */
export async function refreshPanels({ layout }: Editor): Promise<void> {
	await Promise.race([waitNextAnimationFrame(), wait(1000)]);
	void layout.assets.refresh();
}
