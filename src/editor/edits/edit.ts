import { system } from "desktop-shell/page";
import { isUndoRedoEnabled, noteOtherEdit, registerUndoRedo, type UndoRedoConfiguration } from "../../tools/undoredo.ts";

/*
 * The door for edits. An edit says what it touches, how it is made and how it is taken back; what follows it (tree,
 * inspector, gizmo, shadows, …) hears of it by itself, see followers.ts. Each edit has a module here: remove.ts is a good
 * one to copy. Values that a field writes are recorded by `registerSimpleUndoRedo`.
 */

export interface Edit extends Omit<UndoRedoConfiguration, "executeRedo"> {
	/** What it changes, brings or takes away. The list may grow while the edit runs. */
	objects: readonly object[];
}

/**
 * Changes what the scene holds, as one step of the history. While a game runs nothing happens: the step could not be taken
 * back. Values may still be written then, with `registerUndoRedo`.
 */
export function runEdit(edit: Edit): void {
	if (isUndoRedoEnabled()) {
		registerUndoRedo({ ...edit, executeRedo: true });
	} else {
		system.beep();
	}
}

/** The same for a list of the inspector that shows its own changes: it isn't drawn anew, and keeps selection and search. */
export function runListedEdit(edit: Edit): void {
	if (isUndoRedoEnabled()) {
		edit.redo();
		registerUndoRedo(edit);
	} else {
		system.beep();
	}
}

/** Says that an object, and maybe others of its scene, have changed by what is no step of the history, such as the switch of a row. */
export function tellFollowers(object: object): void {
	noteOtherEdit({ object });
}
