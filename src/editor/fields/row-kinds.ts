import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import type { StepSource } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { EditorInspectorAssetFieldProps } from "./asset.tsx";
import type { EditorInspectorColorFieldProps } from "./color.tsx";
import type { CssColorOptions } from "./css-color.tsx";
import type { EditorInspectorSceneEntityFieldProps } from "./entity.tsx";
import type { EditorInspectorLengthFieldProps } from "./length.tsx";
import type { EditorInspectorListFieldProps } from "./list.tsx";
import type { EditorInspectorNumberFieldProps } from "./number.tsx";
import type { EditorInspectorSliderFieldProps } from "./slider.tsx";
import type { EditorInspectorStringFieldProps } from "./string.tsx";
import type { EditorInspectorSwitchFieldProps } from "./switch.tsx";
import type { EditorInspectorTextureFieldProps } from "./texture/texture.tsx";
import type { ComponentFieldOptions, EditorInspectorVectorFieldProps } from "./vector.tsx";

/*
 * The building blocks of field tables, which rows.tsx renders:
 *
 *     export const fogRows: Row<Scene>[] = [
 *     	{ kind: "switch", label: "Enabled", property: "fogEnabled" },
 *     	{ kind: "number", label: "Density", property: "fogDensity", min: 0, step: 0.001, when: (scene) => scene.fogEnabled },
 *     ];
 *
 * After each complete edit, all rows are evaluated again, so there is no need to declare that one depends on another.
 */

/** The kinds of fields with their options. To add one, put it in here, and its component in rows.tsx. */
export interface FieldKinds {
	number: EditorInspectorNumberFieldProps;
	slider: EditorInspectorSliderFieldProps;
	switch: EditorInspectorSwitchFieldProps;
	text: EditorInspectorStringFieldProps;
	list: EditorInspectorListFieldProps;
	color: EditorInspectorColorFieldProps;
	/** Two, three or four numbers, as the vector has them. */
	vector: EditorInspectorVectorFieldProps;
	/** Width and height. */
	dimensions: ComponentFieldOptions;
	/** In pixels, as a percentage of the available space, or automatic. */
	length: EditorInspectorLengthFieldProps;
	/** A CSS colour. */
	"css-color": CssColorOptions;
	/** A slot for a file of the project. */
	asset: EditorInspectorAssetFieldProps;
	/** A slot for an object of the scene. */
	entity: EditorInspectorSceneEntityFieldProps;
	/** A slot for an image, with its settings. The row's own `rows` are shown below while there is a texture. */
	texture: EditorInspectorTextureFieldProps;
}

/** Options that rows define in another way. */
type RowsOwn = "object" | "property" | "follow" | "settle" | "onChange" | "onFinishChange" | "children";

/** Each option is either a value, or a function of the object that runs whenever the row is drawn. */
type Computed<T, P, E> = { [N in keyof P]: P[N] | ((object: T, editor: E) => P[N]) };

/** Only the first name is type-checked: all nested properties of the engine's types would take the compiler minutes. */
export type PropertyOf<T> = (keyof T & string) | `${keyof T & string}.${string}`;

interface Shown<T, E> {
	when?(object: T, editor: E): boolean;
}

interface Bound<T, E> extends Shown<T, E> {
	/** Dotted path from the object to the value. For several fields of a nested object, use `on`. */
	property: PropertyOf<T>;
	/** Runs after each write of the value, by the user as well as by undo and redo. */
	follow?(object: T, editor: E): void;
	/** Runs when an edit is complete, and after its undo and redo: for updates that are too slow for each step of a drag. */
	settle?(object: T, editor: E): void;
}

export type FieldRow<T, E = EditorWindow> = {
	[K in keyof FieldKinds]: { kind: K } & Bound<T, E> &
		Computed<T, Omit<FieldKinds[K], RowsOwn>, E> &
		(K extends "texture" ? { rows?: RowsOf<T, E> } : { rows?: never });
}[keyof FieldKinds];

export interface SectionRow<T, E = EditorWindow> extends Shown<T, E> {
	kind: "section";
	title: string | ((object: T) => string);
	/** Muted text at the right of the title. */
	label?(object: T): ReactNode;
	tooltip?: ReactNode;
	rows: RowsOf<T, E>;
}

/** Groups some rows of a section visually. */
export interface BlockRow<T, E = EditorWindow> extends Shown<T, E> {
	kind: "block";
	title?: string;
	rows: RowsOf<T, E>;
}

/** Two numbers that belong together, such as the ends of a range, side by side. Their labels are short. */
export interface PairRow<T, E = EditorWindow> extends Shown<T, E> {
	kind: "pair";
	rows: RowsOf<T, E>;
}

/** A thin line between groups of rows. */
export interface DividerRow<T, E = EditorWindow> extends Shown<T, E> {
	kind: "divider";
}

/** A text that can only be read. */
export interface InfoRow<T, E = EditorWindow> extends Shown<T, E> {
	kind: "info";
	label?: string;
	text(object: T, editor: E): ReactNode;
}

export interface RowButton<T, E = EditorWindow> {
	/** Without a text it is the name of the icon, for tooltip and screen readers. */
	title?: string;
	text?: string;
	icon?: LucideIcon;
	isDisabled?(object: T, editor: E): boolean;
	run(object: T, editor: E): unknown;
}

/** Buttons that share the width. */
export interface ButtonsRow<T, E = EditorWindow> extends Shown<T, E> {
	kind: "buttons";
	buttons: readonly RowButton<T, E>[];
}

/** For anything that isn't a field: a list of files, a drop zone, a whole editor. It can stand among sections or among fields. */
export interface ComponentRow<T, E = EditorWindow> extends Shown<T, E> {
	kind: "component";
	component(props: { editor: E; object: T }): ReactNode;
}

/** Rows for a nested object, or for another one that belongs to it. Created by `on`. */
export interface PartRow<T, E = EditorWindow> extends Shown<T, E> {
	kind: "part";
	pick(object: T, editor: E): object | null | undefined;
	rows: RowsOf<never>;
}

/** `E` is what the functions of a table get as their second argument: the editor window, or something else in other windows. */
export type Row<T, E = EditorWindow> =
	| FieldRow<T, E>
	| SectionRow<T, E>
	| BlockRow<T, E>
	| PairRow<T, E>
	| DividerRow<T, E>
	| InfoRow<T, E>
	| ButtonsRow<T, E>
	| ComponentRow<T, E>
	| PartRow<T, E>;

/** A function if the rows depend on the object: for instance, one for each of its morph targets. */
export type RowsOf<T, E = EditorWindow> = readonly Row<T, E>[] | ((object: T, editor: E) => readonly Row<T, E>[]);

/**
 * Rows that edit a nested object: metadata, the shadows of a light, or an object whose setters do more than assign. If `pick`
 * returns null, they aren't shown. Undo writes to the same nested object.
 *
 *     on((material: PBRMaterial) => material.sheen, [{ kind: "switch", label: "Enabled", property: "isEnabled" }])
 */
export function on<T, P extends object, E = EditorWindow>(
	pick: (object: T, editor: E) => P | null | undefined,
	rows: RowsOf<P, E>,
): PartRow<T, E> {
	return { kind: "part", pick, rows: rows as RowsOf<never> }; // they only ever get what `pick` returns
}

/** Marks all fields of the rows as editing a file of its own, and not the scene. */
export const aside = <T, E = EditorWindow>(rows: readonly Row<T, E>[], source: StepSource): Row<T, E>[] =>
	rows.map((row) => {
		const parts = "rows" in row && Array.isArray(row.rows) ? { rows: aside(row.rows, source) } : {};
		return { ...row, ...parts, ...("property" in row && { isAside: true, source }) } as Row<T, E>; // only fields have a property
	});
