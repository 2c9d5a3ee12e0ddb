import { type ComponentType, createContext, useContext } from "react";
import { Button } from "../../ui/button.tsx";
import { cn } from "../../ui/class-names.ts";
import { Separator } from "../../ui/separator.tsx";
import { useRedraw } from "../../ui/use-redraw.ts";
import type { EditorWindow } from "../editor-window.ts";
import { EditorInspectorAssetField } from "./asset.tsx";
import { EditorInspectorBlockField } from "./block.tsx";
import { EditorInspectorColorField } from "./color.tsx";
import { EditorInspectorCssColorField } from "./css-color.tsx";
import { EditorInspectorDimensionsField } from "./dimensions.tsx";
import { EditorInspectorSceneEntityField } from "./entity.tsx";
import { FieldRow } from "./field-row.tsx";
import { EditorInspectorLengthField } from "./length.tsx";
import { EditorInspectorListField } from "./list.tsx";
import { EditorInspectorNumberField } from "./number.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";
import type * as kinds from "./row-kinds.ts";
import { IsSearched, Searched, useIsFound, useIsSearching } from "./search.ts";
import { EditorInspectorSectionField } from "./section.tsx";
import { EditorInspectorSliderField } from "./slider.tsx";
import { EditorInspectorStringField } from "./string.tsx";
import { EditorInspectorSwitchField } from "./switch.tsx";
import { EditorInspectorTextureField } from "./texture/texture.tsx";
import { EditorInspectorVectorField } from "./vector.tsx";

const fields: { [K in keyof kinds.FieldKinds]: ComponentType<kinds.FieldKinds[K]> } = {
	number: EditorInspectorNumberField,
	slider: EditorInspectorSliderField,
	switch: EditorInspectorSwitchField,
	text: EditorInspectorStringField,
	list: EditorInspectorListField,
	color: EditorInspectorColorField,
	vector: EditorInspectorVectorField,
	dimensions: EditorInspectorDimensionsField,
	length: EditorInspectorLengthField,
	"css-color": EditorInspectorCssColorField,
	asset: EditorInspectorAssetField,
	entity: EditorInspectorSceneEntityField,
	texture: EditorInspectorTextureField,
};

type AnyRow = kinds.Row<never>;

/** A visible row, with the object that it edits. */
export interface ShownRow {
	row: AnyRow;
	object: object;
	/** The row's index path in the nested tables. It doesn't depend on which other rows are visible. */
	key: string;
}

/** The rows that are visible for the object. Rows of nested objects are inserted where their `on` is. */
export function getShownRows(rows: kinds.RowsOf<never>, object: object, editor: EditorWindow, parentKey = ""): ShownRow[] {
	const target = object as never; // a table is only drawn for objects of its type
	return (typeof rows === "function" ? rows(target, editor) : rows).flatMap((row: AnyRow, index) => {
		const key = `${parentKey}${index}`;
		if (row.when && !row.when(target, editor)) {
			return [];
		}
		if (row.kind !== "part") {
			return [{ row, object, key }];
		}
		const part = row.pick(target, editor);
		return part ? getShownRows(row.rows, part, editor, `${key}.`) : [];
	});
}

export const isFieldRow = (row: AnyRow): row is kinds.FieldRow<never> => Object.hasOwn(fields, row.kind);

/** The options of a field, with all functions among them evaluated. */
export function getFieldOptions(row: kinds.FieldRow<never>, object: object, editor: EditorWindow): kinds.FieldKinds[typeof row.kind] {
	const { kind, when, follow, settle, rows, ...options } = row;
	const computed = Object.entries(options).map(([name, value]) => [
		name,
		typeof value === "function" ? (value as (object: object, editor: EditorWindow) => unknown)(object, editor) : value,
	]);
	return { ...Object.fromEntries(computed), object }; // the row was written for this kind of field
}

const Redraw = createContext<(() => void) | null>(null);

/** For components among the rows: redraws all rows after a change that others may depend on. Text that is being typed stays. */
export const useRowsRedraw = (): (() => void) => useContext(Redraw) ?? (() => {});

export interface RowsProps<T, E = EditorWindow> {
	rows: kinds.RowsOf<T, E>;
	object: T;
	/** Passed to the functions of the table. */
	editor: E;
}

/** Draws a table of fields for an object. */
export function Rows<T extends object, E = EditorWindow>({ rows, object, editor: owner }: RowsProps<T, E>) {
	const editor = owner as EditorWindow; // only passed on to functions that were written for this type
	const redrawThese = useRedraw();
	const redraw = useContext(Redraw) ?? redrawThese;
	const shown = getShownRows(rows as kinds.RowsOf<never>, object, editor);
	return <Redraw value={redraw}>{shown.map((row) => drawRow(row, editor, redraw))}</Redraw>;
}

function drawRow({ row, object, key }: ShownRow, editor: EditorWindow, redraw: () => void) {
	const target = object as never;
	if (isFieldRow(row)) {
		const Field = fields[row.kind] as ComponentType<EditorInspectorFieldOptions>; // with the options of its own kind
		const follow = row.follow && (() => row.follow!(target, editor));
		const settle = () => {
			row.settle?.(target, editor);
			redraw();
		};
		const below = row.rows && { children: <Rows rows={row.rows} object={target} editor={editor} /> };
		return <Field key={key} {...getFieldOptions(row, object, editor)} {...below} follow={follow} settle={settle} />;
	}
	switch (row.kind) {
		case "section":
			return (
				<EditorInspectorSectionField
					key={key}
					title={typeof row.title === "function" ? row.title(target) : row.title}
					label={row.label?.(target)}
					tooltip={row.tooltip}
					sectionKey={key}
				>
					<Rows rows={row.rows} object={target} editor={editor} />
				</EditorInspectorSectionField>
			);
		case "block":
			return <Block key={key} row={row} object={object} editor={editor} />;
		case "pair":
			return (
				<div key={key} className="grid grid-cols-2 gap-1 empty:hidden">
					<Rows rows={row.rows} object={target} editor={editor} />
				</div>
			);
		case "divider":
			return <Divider key={key} />;
		case "info":
			return (
				<FieldRow key={key} label={row.label}>
					{/* A value beside its label may be cut off, but a whole sentence must be readable. */}
					<span className={cn("text-muted-foreground", row.label ? "truncate" : "whitespace-normal")}>{row.text(target, editor)}</span>
				</FieldRow>
			);
		case "buttons":
			return <Buttons key={key} row={row} object={object} editor={editor} />;
		case "component": {
			const { component: Component } = row;
			return <Component key={key} editor={editor} object={target} />;
		}
	}
}

function Divider() {
	return useIsSearching() ? null : <Separator className="my-1" />;
}

function Block({ row, object, editor }: { row: kinds.BlockRow<never>; object: object; editor: EditorWindow }) {
	const isSearching = useIsSearching();
	const isFound = useIsFound(row.title);
	return (
		<EditorInspectorBlockField className={isSearching && !isFound ? "not-has-[input,textarea,button,output]:hidden" : ""}>
			{row.title && <h4 className="px-1 text-sm font-semibold">{row.title}</h4>}
			{/* If a search finds the title of a block, all its fields are shown. */}
			<IsSearched value={isSearching && !isFound}>
				<Rows rows={row.rows} object={object as never} editor={editor} />
			</IsSearched>
		</EditorInspectorBlockField>
	);
}

function Buttons({ row, object, editor }: { row: kinds.ButtonsRow<never>; object: object; editor: EditorWindow }) {
	const redraw = useRowsRedraw();
	const target = object as never;
	return (
		<Searched label={row.buttons.map(({ text, title }) => text ?? title).join(" ")}>
			<div className="flex gap-2">
				{row.buttons.map(({ text, title, icon: Icon, isDisabled, run }) => (
					<Button
						key={text ?? title}
						variant="secondary"
						className="min-w-0 flex-1"
						title={title}
						aria-label={text ? undefined : title}
						disabled={isDisabled?.(target, editor)}
						onClick={async () => {
							await run(target, editor);
							redraw();
						}}
					>
						{Icon && <Icon />}
						{text}
					</Button>
				))}
			</div>
		</Searched>
	);
}
