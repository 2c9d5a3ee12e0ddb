/*
 * Binds a slider to one numeric property and shows the number beside it, rounded to at most three
 * decimals. While the thumb moves, values only go through `change`; releasing it or
 * double-clicking also calls `commit`, which ends the edit.
 */
import { Slider } from "../../ui/slider.tsx";
import { useBoundValue } from "./bound-value.ts";
import { FieldControls, FieldRow, nameOf } from "./field-row.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";

export interface EditorInspectorSliderFieldProps extends EditorInspectorFieldOptions {
	min?: number;
	max?: number;
	step?: number;
	/** Restored by a double click. */
	defaultValue?: number;
}

/** `property` is a single key of the object. */
export function EditorInspectorSliderField(props: EditorInspectorSliderFieldProps) {
	const { label, tooltip, min, max, step = 0.01, defaultValue, ...binding } = props;
	const number = useBoundValue(binding, 0);
	return (
		<FieldRow label={label} tooltip={tooltip}>
			<FieldControls>
				<Slider
					aria-label={nameOf(label, binding.property)}
					min={min}
					max={max}
					step={step}
					value={[number.value]}
					onValueChange={([value]) => number.change(value!)}
					onValueCommit={([value]) => {
						// Changed once more before the commit, so that what is committed is the
						// value the slider ended on.
						number.change(value!);
						number.commit();
					}}
					onDoubleClick={() => {
						// Compared with undefined, so a default of 0 is restored too.
						if (defaultValue !== undefined) {
							number.change(defaultValue);
							number.commit();
						}
					}}
				/>
				<output className="w-10 shrink-0 text-right text-sm text-muted-foreground tabular-nums">{Number(number.value.toFixed(3))}</output>
			</FieldControls>
		</FieldRow>
	);
}
