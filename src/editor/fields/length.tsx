import { useMemo } from "react";
import { FieldControls, FieldRow, nameOf } from "./field-row.tsx";
import { EditorInspectorListField } from "./list.tsx";
import { NumberInput } from "./number-input.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";
import { type EditedValue, readValue, recordEdit, writeValue } from "./value.ts";

/** Pixels, a share of the room, or as much as the content needs. */
export const lengthUnits = ["px", "%", "auto"] as const;
export type LengthUnit = (typeof lengthUnits)[number];
type Length = number | string;

export interface EditorInspectorLengthFieldProps extends EditorInspectorFieldOptions {
	/** The present length in pixels, and the available space. With these, the unit can be changed without changing the size. */
	measure: () => { pixels: number; room: number };
}

const readLength = (length: EditedValue) => (readValue(length) ?? 0) as Length; // the field was chosen for this kind of value

function getUnit(length: Length): LengthUnit {
	if (typeof length === "number" || /^\s*-?[\d.]+\s*(px)?\s*$/.test(length)) {
		return "px";
	}
	return length.trim().endsWith("%") ? "%" : "auto";
}

/** Parses a text that contains a unit, such as "50%", "300 px" or "auto". Undefined for a plain number. */
export function readTypedLength(text: string): Length | undefined {
	const typed = text.trim();
	if (typed === "auto") {
		return typed;
	}
	const [, amount = "", unit] = /^(\d+(?:[.,]\d+)?)\s*(px|%)$/.exec(typed) ?? [];
	const number = Number(amount.replace(",", "."));
	return unit && (unit === "%" ? `${number}%` : number);
}

/** The number of a length, whatever its unit. */
class LengthNumber {
	constructor(
		readonly object: object,
		readonly property: string,
	) {}

	get amount(): number {
		return Number.parseFloat(String(readLength(this))) || 0;
	}

	set amount(amount: number) {
		writeValue(this, getUnit(readLength(this)) === "%" ? `${amount}%` : amount);
	}
}

/** A CSS length: a number of pixels, "50%" or "auto". */
export function EditorInspectorLengthField({ label, tooltip, measure, ...binding }: EditorInspectorLengthFieldProps) {
	const { object, property, follow, settle } = binding;
	const number = useMemo(() => new LengthNumber(object, property), [object, property]);
	const unit = getUnit(readLength(binding));
	const name = nameOf(label, property);
	const readMore = (text: string) => {
		const length = readTypedLength(text);
		if (length === undefined) {
			return undefined;
		}
		return () => {
			const before = readLength(binding);
			writeValue(binding, length);
			recordEdit(binding, before, length);
		};
	};
	const convert = {
		show: getUnit,
		store(unit: LengthUnit): Length {
			const { pixels, room } = measure();
			return { px: Math.round(pixels), "%": `${room > 0 ? Math.round((pixels / room) * 1000) / 10 : 100}%`, auto: "auto" }[unit];
		},
	};
	return (
		<FieldRow label={label} tooltip={tooltip}>
			<FieldControls>
				{unit !== "auto" && (
					<NumberInput name={name} object={number} property="amount" min={0} step={1} readMore={readMore} follow={follow} settle={settle} />
				)}
				<div className={unit === "auto" ? "min-w-0 flex-1" : "w-16 shrink-0"}>
					<EditorInspectorListField
						{...binding}
						name={`Unit of ${name}`}
						convert={convert}
						items={lengthUnits.map((unit) => ({ text: unit, value: unit }))}
					/>
				</div>
			</FieldControls>
		</FieldRow>
	);
}
