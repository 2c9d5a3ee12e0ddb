import type { ReactNode } from "react";

/*
 * The value fields. Each shows one value of a live object, writes every accepted change into it at once, and records the
 * finished edit as one undo entry. A field never watches its value: whoever changes the object from elsewhere shows the
 * field again. To add a field, copy string.tsx.
 */

/** What every value field takes. */
export interface EditorInspectorFieldOptions {
	/** The root object that holds the value. */
	object: object;
	/** Dotted path from the object to the value, such as "position.x". */
	property: string;
	label?: ReactNode;
	/** Behind an information icon beside the label. */
	tooltip?: ReactNode;
	/** The owner records the edit itself, in `onFinishChange`, or it can't be undone. */
	noUndoRedo?: boolean;
}
