import { system } from "desktop-shell/page";
import { isUndoRedoEnabled, noteOtherEdit, registerUndoRedo, type UndoRedoConfiguration } from "../../tools/undoredo.ts";

/*
 * The entry point for edits. An edit defines what it affects, how it is done and how it is undone. Everything that must be
 * updated afterwards (scene tree, inspector, gizmo, shadows …) is notified automatically: see followers.ts. Each edit has a
 * module here; remove.ts is a good one to copy. Values written by inspector fields are recorded by `registerSimpleUndoRedo`.
 */

export interface Edit extends Omit<UndoRedoConfiguration, "executeRedo"> {
	/** The objects that it changes, adds or removes. The list may grow while the edit runs. */
	objects: readonly object[];
}

/**
 * Changes the contents of the scene as one undo step. Does nothing while a game runs, since the step couldn't be undone. Values
 * can still be changed then, with `registerUndoRedo`.
 */
export function runEdit(edit: Edit): void {
	if (isUndoRedoEnabled()) {
		registerUndoRedo({ ...edit, executeRedo: true });
	} else {
		system.beep();
	}
}

/** The same for lists in the inspector that show their own changes: the inspector isn't redrawn, so they keep selection and search. */
export function runListedEdit(edit: Edit): void {
	if (isUndoRedoEnabled()) {
		edit.redo();
		registerUndoRedo(edit);
	} else {
		system.beep();
	}
}

/** Reports that an object, and maybe others in its scene, were changed without an undo step, for instance by a switch in the scene tree. */
export function tellFollowers(object: object): void {
	noteOtherEdit({ object });
}
