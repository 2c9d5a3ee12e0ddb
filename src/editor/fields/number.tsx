/*
 * Draws a number input in a labelled row: the row takes the label options, and the rest pass
 * through to the input, which does the editing.
 */
import { FieldRow, nameOf } from "./field-row.tsx";
import type { NumberOptions } from "./number-edit.ts";
import { NumberInput } from "./number-input.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";

export interface EditorInspectorNumberFieldProps extends EditorInspectorFieldOptions, NumberOptions {
	/** The label is muted while the pointer is elsewhere. */
	grayLabel?: boolean;
}

export function EditorInspectorNumberField({ label, tooltip, grayLabel, ...options }: EditorInspectorNumberFieldProps) {
	// `property` helps to name the input, but also stays in `options`: NumberEdit compares it
	// between renders to notice another value.
	return (
		<FieldRow label={label} tooltip={tooltip} grayLabel={grayLabel}>
			<NumberInput name={nameOf(label, options.property)} {...options} />
		</FieldRow>
	);
}
