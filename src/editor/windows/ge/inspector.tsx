/*
 * Shows the fields of the selected control as rows that can be edited. `getControlRows` goes
 * through the fields that the control reports and `makeRow` picks a row by each field's meaning.
 * Alignments and sides can't be written directly, because a second value has to change with them,
 * so their rows edit an `Alignment` or a `Side` that passes the change on to the control.
 * `Inspector` keeps the rows while the same control stays first in the selection, and these helper
 * objects live as long as the rows.
 */
import type { PlainRecord } from "korvale";
import { type Container, Control, type FieldMeaning, Image } from "korvale-gui";
import { MousePointerClick } from "lucide-react";
import { useMemo } from "react";
import { EmptyState } from "../../../ui/empty-state.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { type FieldRow, on, type Row } from "../../fields/row-kinds.ts";
import { Rows } from "../../fields/rows.tsx";
import { getRoom, isLine, keepPlace } from "./control-layout.ts";
import type { Design } from "./design.ts";
import { useDesign } from "./use-design.ts";

/** Slots use null for an empty text. */
const noText = { show: (stored: string) => stored || null, store: (shown: string | null) => shown ?? "" };

type ControlRow = Row<Control, null>;

/** "horizontalAlignment" → "Horizontal Alignment" */
const toLabel = (name: string) => name.replace(/^./, (first) => first.toUpperCase()).replace(/(?<=[a-z])(?=[A-Z])/g, " ");

/**
 * Labels for the names that `toLabel` would not turn into the wanted text; `alpha`, for one, would
 * become "Alpha". Other names fall back to `toLabel`.
 */
const labels: Record<string, string> = {
	isVisible: "Visible",
	alpha: "Opacity",
	source: "Image",
	horizontalAlignment: "Horizontal",
	verticalAlignment: "Vertical",
	textAlignment: "Alignment",
};

const offsets = { horizontalAlignment: "left", verticalAlignment: "top" } as const;

/** The alignment on one axis with the offset from it. Both change together: the control stays where it is seen. */
class Alignment {
	constructor(
		private readonly _control: Control,
		private readonly _design: Design,
		private readonly _name: keyof typeof offsets,
	) {}

	/**
	 * A new object at each read, so a value taken earlier stays as it was when the control
	 * changes. For the horizontal axis it holds `horizontalAlignment` and `left`.
	 */
	get value(): PlainRecord {
		const { _control: control, _name: name } = this;
		return { [name]: control[name], [offsets[name]]: control[offsets[name]] };
	}

	/**
	 * Also takes a part of the pair: `store` passes the alignment alone, which leaves the offset
	 * as it is.
	 */
	set value(value: PlainRecord) {
		Object.assign(this._control, value);
	}

	/**
	 * The list shows just the alignment, but the stored value is the pair. `store` finds the new
	 * offset by trial: it sets the alignment on the control, lets `keepPlace` adjust it, and reads
	 * both. These are arrow functions because `convert` is handed over without its `Alignment`.
	 */
	readonly convert = {
		show: (stored: PlainRecord) => stored[this._name],
		store: (alignment: string): PlainRecord => {
			const { value: before, _control: control } = this;
			this.value = { [this._name]: alignment };
			if (!isLine(control.parent)) {
				keepPlace(control, this._design); // in a row or column, it may be indented
			}
			const { value } = this;
			// Ends the trial. The control has its former pair again, and the new one takes effect
			// only when it is assigned to `value`.
			this.value = before;
			return value;
		},
	};
}

/**
 * Borrows the label, items and `follow` from the plain row of the field, but points it at `value`
 * of the `Alignment`. The cast holds only while the field's meaning is a list of values.
 */
function makeAlignmentRow(design: Design, control: Control, name: keyof typeof offsets): ControlRow {
	const alignment = new Alignment(control, design, name);
	const { kind, label, items, follow } = makeRow(design, control, name, Control.fields[name]!) as FieldRow<Control, null> & {
		kind: "list";
	};
	return on(() => alignment, [{ kind, label, items, property: "value", convert: () => alignment.convert, follow }] as Row<
		Alignment,
		null
	>[]);
}

/**
 * A side of a control. While that is a share of a container that is fitted to its content, the container keeps its length: it would
 * fill the screen.
 */
class Side {
	/**
	 * The container whose automatic length this side has replaced, and the number put in its
	 * place; null while there is none.
	 */
	private _kept: { parent: Container; length: number } | null = null;

	constructor(
		private readonly _control: Control,
		private readonly _name: "width" | "height",
	) {}

	get value(): Control["width"] {
		return this._control[this._name];
	}

	/**
	 * Example: in a container with the width "auto" that is 240.4 pixels wide, setting "50%" first
	 * fixes the container at 240. Setting "80px" later makes it "auto" again, provided that it
	 * still has 240; a length that it was given in the meantime stays.
	 */
	set value(length: Control["width"]) {
		const { _control: control, _name: name, _kept: kept } = this;
		const { parent } = control;
		const isShare = String(length).trim().endsWith("%");
		// A second share, such as "60%" after "50%", doesn't get in here, as the container is no
		// longer "auto". `_kept` then still holds the first length.
		if (isShare && parent?.[name] === "auto") {
			this._kept = { parent, length: Math.round(parent.box[name]) };
			parent[name] = this._kept.length;
		} else if (!isShare && kept && kept.parent[name] === kept.length) {
			kept.parent[name] = "auto";
			this._kept = null;
		}
		control[name] = length;
	}
}

function makeSideRow(design: Design, control: Control, name: "width" | "height"): ControlRow {
	const side = new Side(control, name);
	// Reads the box and the room at each call, because the row outlives many changes of the
	// layout.
	const measure = () => ({ pixels: control.box[name], room: getRoom(control, design)[name] });
	return on(() => side, [
		{ kind: "length", label: toLabel(name), property: "value", measure: () => measure, follow: () => design.repaint() },
	] as Row<Side, null>[]);
}

/** Chooses the row for a field by the type of its value. New fields of controls need no code here. */
function makeRow(design: Design, control: Control, name: string, meaning: FieldMeaning): ControlRow {
	const label = labels[name] ?? toLabel(name);
	const follow = () => design.repaint();
	const common = { label, property: name as keyof Control, follow }; // one of its fields
	// A meaning that isn't a string is the list of the allowed values.
	if (typeof meaning !== "string") {
		return { ...common, kind: "list", items: meaning.map((value) => ({ text: toLabel(value), value })) };
	}
	switch (meaning) {
		case "text":
			return { ...common, kind: "text" };
		case "lines":
			return { ...common, kind: "text", multiline: true };
		case "switch":
			return { ...common, kind: "switch" };
		case "share":
			return { ...common, kind: "slider", min: 0, max: 1, step: 0.01 };
		// Unlike an offset, a size can't be negative.
		case "size":
			return { ...common, kind: "number", min: 0, step: 1 };
		case "offset":
			return { ...common, kind: "number", step: 1 };
		case "image":
			return { ...common, kind: "asset", assetType: "image", convert: () => noText };
		case "color":
			// A container with neither of these two colors counts as a mere surface for `pick`,
			// which prefers other controls to it.
			return { ...common, kind: "css-color", mayBeEmpty: ["background", "borderColor"].includes(name) };
		case "length":
			return makeSideRow(design, control, name === "height" ? "height" : "width"); // only sides are lengths
	}
}

/** The root control represents the menu. Its name belongs to the file; scenes may use another one. */
const getMenuNameRow = (design: Design): ControlRow =>
	on(() => design.record, [{ kind: "text", label: "Name", property: "name" }] as Row<PlainRecord, null>[]);

export function getControlRows(design: Design, control: Control): ControlRow[] {
	const fields = Object.entries(control.getFields());
	// Decides between the two sections, which use it once negated and once as it is, so a field
	// lands in exactly one of them. A list that a subclass adds is not in `Control.fields` and
	// stays in the first section.
	const isLayout = (name: string, meaning: FieldMeaning) =>
		Object.hasOwn(Control.fields, name) && (meaning === "length" || meaning === "offset" || typeof meaning !== "string");
	const makeRows = (isWanted: (name: string, meaning: FieldMeaning) => boolean) =>
		fields
			.filter((field) => isWanted(...field))
			.map(([name, meaning]) => {
				if (name === "horizontalAlignment" || name === "verticalAlignment") {
					return makeAlignmentRow(design, control, name);
				}
				return control === design.root && name === "name" ? getMenuNameRow(design) : makeRow(design, control, name, meaning);
			});
	const missingImage: ControlRow = {
		kind: "info",
		// Hides the row for controls that aren't images, which `text` relies on for its cast.
		when: (object) => object instanceof Image && object.loadingError !== null,
		text: (object) => `"${(object as Image).source}" can't be shown. The path is kept.`,
	};
	return [
		{ kind: "section", title: control.getClassName(), rows: [...makeRows((...field) => !isLayout(...field)), missingImage] },
		{ kind: "section", title: "Place", rows: makeRows(isLayout) },
	];
}

/**
 * These rows change the size object of the menu itself. `_renderImage` also uses it for the
 * picture in the assets browser: with a width of 20000, above the limit of 16384, the file is
 * saved without a new picture.
 */
const designRows: Row<Design["gui"]["designSize"], null>[] = [
	{
		kind: "section",
		title: "Design",
		rows: [
			{ kind: "number", label: "Width", property: "width", min: 1, step: 1 },
			{ kind: "number", label: "Height", property: "height", min: 1, step: 1 },
			{
				kind: "info",
				text: () => "The size at which the menu shows here. In a game it fills the view: sizes in percent follow it, pixels don't.",
			},
		],
	},
];

/**
 * With nothing selected, only the design's size shows; with the root control, the size and its own
 * rows; with another single control, just its rows.
 */
export function Inspector({ design }: { design: Design }) {
	useDesign(design);
	const { selected } = design;
	const [control] = selected;
	// New row objects would remount the fields, which would lose the text being typed.
	const rows = useMemo(() => control && getControlRows(design, control), [design, control]);
	// Has to stay below `useMemo`, since React needs the same hooks to run at each render.
	if (selected.length > 1) {
		return <EmptyState icon={MousePointerClick} title={`${selected.length} controls selected`} />;
	}
	return (
		<div className="flex h-full flex-col gap-2 overflow-auto p-2" data-testid="inspector">
			{(!control || control === design.root) && <Rows rows={designRows} object={design.gui.designSize} editor={null} />}
			{control && rows && <Rows key={getObjectKey(control)} rows={rows} object={control} editor={null} />}
		</div>
	);
}

/** A double click on a text focuses its field. */
export const selectText = (): void => document.querySelector<HTMLTextAreaElement>('[data-testid="inspector"] textarea')?.select();
