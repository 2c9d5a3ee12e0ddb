import { registerSimpleUndoRedo } from "../../tools/undoredo.ts";

/** The text is taken as it was typed, an empty one too. */
export function renameObject(object: { name: string }, name: string): void {
	registerSimpleUndoRedo({ executeRedo: true, object, property: "name", oldValue: object.name, newValue: name });
}
