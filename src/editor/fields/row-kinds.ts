import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import type { StepSource } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { EditorInspectorAssetFieldProps } from "./asset.tsx";
import type { EditorInspectorColorFieldProps } from "./color.tsx";
import type { EditorInspectorSceneEntityFieldProps } from "./entity.tsx";
import type { EditorInspectorLengthFieldProps } from "./length.tsx";
import type { EditorInspectorListFieldProps } from "./list.tsx";
import type { EditorInspectorNumberFieldProps } from "./number.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";
import type { EditorInspectorSliderFieldProps } from "./slider.tsx";
import type { EditorInspectorStringFieldProps } from "./string.tsx";
import type { EditorInspectorSwitchFieldProps } from "./switch.tsx";
import type { EditorInspectorTextureFieldProps } from "./texture/texture.tsx";
import type { ComponentFieldOptions, EditorInspectorVectorFieldProps } from "./vector.tsx";

/*
 * What the tables of fields are made of. rows.tsx draws them:
 *
 *     export const fogRows: Row<Scene>[] = [
 *     	{ kind: "switch", label: "Enabled", property: "fogEnabled" },
 *     	{ kind: "number", label: "Density", property: "fogDensity", min: 0, step: 0.001, when: (scene) => scene.fogEnabled },
 *     ];
 *
 * Whenever a field's edit is complete, the rows around it are looked at again: nobody needs to say that one depends on another.
 */

/** The kinds of fields with all their options. A new one joins here, and in rows.tsx its component. */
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
	/** Pixels, a share of the room, or as much as the content needs. */
	length: EditorInspectorLengthFieldProps;
	/** As style sheets write it. */
	"css-color": EditorInspectorFieldOptions;
	/** A slot for a file of the project. */
	asset: EditorInspectorAssetFieldProps;
	/** A slot for an object of the scene. */
	entity: EditorInspectorSceneEntityFieldProps;
	/** A slot for an image, with its settings. Its own `rows` stand below it while there is a texture. */
	texture: EditorInspectorTextureFieldProps;
}

/** Options that a row says in its own way. */
type RowsOwn = "object" | "property" | "follow" | "settle" | "onChange" | "onFinishChange" | "children";

/** Each option as it stands, or computed from the object whenever the row is drawn. */
type Computed<T, P, E> = { [N in keyof P]: P[N] | ((object: T, editor: E) => P[N]) };

/** Only the first name is checked: the whole tree of the engine's types would keep the compiler busy for minutes. */
export type PropertyOf<T> = (keyof T & string) | `${keyof T & string}.${string}`;

interface Shown<T, E> {
	when?(object: T, editor: E): boolean;
}

interface Bound<T, E> extends Shown<T, E> {
	/** Dotted path from the object to the value. What hangs on a part of the object stands in `on`. */
	property: PropertyOf<T>;
	/** What must happen after each write of the value: the user's, and those of undo and redo. */
	follow?(object: T, editor: E): void;
	/** What must happen when an edit is complete, and after its undo and redo: for what is too slow at each step of a drag. */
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
	/** Muted, at the right of the title. */
	label?(object: T): ReactNode;
	tooltip?: ReactNode;
	rows: RowsOf<T, E>;
}

/** Sets some rows off from the others of their section. */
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

/** What is no field: a list of files, a drop zone, a whole editor. It stands among sections or among fields. */
export interface ComponentRow<T, E = EditorWindow> extends Shown<T, E> {
	kind: "component";
	component(props: { editor: E; object: T }): ReactNode;
}

/** Rows of a part of the object, or of something that belongs to it. Made by `on`. */
export interface PartRow<T, E = EditorWindow> extends Shown<T, E> {
	kind: "part";
	pick(object: T, editor: E): object | null | undefined;
	rows: RowsOf<never>;
}

/** Tables of windows that are no editor windows name what their functions get in place of one. */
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

/** A function where the object decides which rows there are: one for each of its morph targets. */
export type RowsOf<T, E = EditorWindow> = readonly Row<T, E>[] | ((object: T, editor: E) => readonly Row<T, E>[]);

/**
 * Rows that edit a part of the object: its metadata, the shadows of a light, or an object with accessors where a write
 * means more than an assignment. While there is no such part, they don't show. Undo writes into the part that was edited.
 *
 *     on((material: PBRMaterial) => material.sheen, [{ kind: "switch", label: "Enabled", property: "isEnabled" }])
 */
export function on<T, P extends object, E = EditorWindow>(
	pick: (object: T, editor: E) => P | null | undefined,
	rows: RowsOf<P, E>,
): PartRow<T, E> {
	return { kind: "part", pick, rows: rows as RowsOf<never> }; // they only ever meet what `pick` gives
}

/** Rows for what belongs to a file of its own, and not to the scene. */
export const aside = <T, E = EditorWindow>(rows: readonly Row<T, E>[], source: StepSource): Row<T, E>[] =>
	rows.map((row) => {
		const parts = "rows" in row && Array.isArray(row.rows) ? { rows: aside(row.rows, source) } : {};
		return { ...row, ...parts, ...("property" in row && { isAside: true, source }) } as Row<T, E>; // only fields have a property
	});
