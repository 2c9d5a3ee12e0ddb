import type { EditorWindow } from "../../src/editor/editor-window.ts";
import type { FieldRow, RowsOf } from "../../src/editor/fields/row-kinds.ts";
import { getFieldOptions, getShownRows, isFieldRow } from "../../src/editor/fields/rows.tsx";
import { type EditedValue, readValue, recordEdit, type ValueConversion, writeValue } from "../../src/editor/fields/value.ts";

// Fields of inspectors without a page: what they edit, and what follows.

export interface ShownField {
	row: FieldRow<never>;
	object: object;
	/** Of its section. */
	title: string;
}

/** The fields that a table shows now for an object. */
export const listShownFields = (rows: RowsOf<never>, object: object, editor: EditorWindow, title = ""): ShownField[] =>
	getShownRows(rows, object, editor).flatMap((shown) => {
		const { row } = shown;
		if (isFieldRow(row)) {
			return [{ row, object: shown.object, title }];
		}
		return "rows" in row
			? listShownFields(row.rows as never, shown.object, editor, row.kind === "section" ? String(row.title) : title)
			: [];
	});

/** Edits a field as its control does. */
export function editField({ row, object }: ShownField, shown: unknown, editor: EditorWindow): void {
	const { convert, isAside } = getFieldOptions(row, object, editor) as { convert?: ValueConversion; isAside?: boolean };
	const call = (name: "follow" | "settle") => () => row[name]?.(object as never, editor);
	const edited: EditedValue = { object, property: row.property as string, isAside, follow: call("follow"), settle: call("settle") };
	const before = readValue(edited);
	const after = convert ? convert.store(shown as never) : shown;
	writeValue(edited, after);
	recordEdit(edited, before, after);
}
