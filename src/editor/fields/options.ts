import type { ReactNode } from "react";
import type { EditedValue } from "./value.ts";

/*
 * The fields for values. Each shows one value of a live object, writes every accepted change into it at once, and records the
 * complete edit as one undo step. Fields don't watch their values: code that changes the object elsewhere has to redraw them. To add a
 * field, copy string.tsx and register it in row-kinds.ts and rows.tsx.
 */

/** The options that all fields have. */
export interface EditorInspectorFieldOptions extends EditedValue {
	label?: ReactNode;
	/** Shown by an information icon beside the label. */
	tooltip?: ReactNode;
}
