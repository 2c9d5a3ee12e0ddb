import type { ReactNode } from "react";
import type { EditedValue } from "./value.ts";

/*
 * The value fields. Each shows one value of a live object, writes every accepted change into it at once, and records the
 * finished edit as one undo entry. A field never watches its value: whoever changes the object from elsewhere shows the
 * field again. To add a field, copy string.tsx, and let row-kinds.ts and rows.tsx know it.
 */

/** What every value field takes. */
export interface EditorInspectorFieldOptions extends EditedValue {
	label?: ReactNode;
	/** Behind an information icon beside the label. */
	tooltip?: ReactNode;
}
