import { FieldControls, FieldRow, nameOf } from "./field-row.tsx";
import { NumberInput } from "./number-input.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";
import { readValue } from "./value.ts";

export interface ComponentFieldOptions extends EditorInspectorFieldOptions {
	step?: number;
	/** One value for all components, or one for each. */
	min?: number | number[];
	max?: number | number[];
	grayLabel?: boolean;
	/** The owner reads the value itself. */
	onChange?: () => void;
	onFinishChange?: () => void;
}

/** Several numbers in one row, each with its own undo steps. */
export function ComponentsField({
	components,
	label,
	tooltip,
	grayLabel,
	property,
	min,
	max,
	onChange,
	onFinishChange,
	...options
}: ComponentFieldOptions & { asDegrees?: boolean; components: readonly { name: string; mark?: string }[] }) {
	const boundOf = (bound: number | number[] | undefined, index: number) => (Array.isArray(bound) ? bound[index] : bound);
	return (
		<FieldRow label={label} tooltip={tooltip} grayLabel={grayLabel} isWide={components.length > 2}>
			<FieldControls>
				{components.map(({ name, mark }, index) => (
					<NumberInput
						{...options}
						key={name}
						name={`${nameOf(label, property)} ${name}`}
						mark={mark}
						property={`${property}.${name}`}
						min={boundOf(min, index)}
						max={boundOf(max, index)}
						onChange={onChange && (() => onChange())}
						onFinishChange={onFinishChange && (() => onFinishChange())}
					/>
				))}
			</FieldControls>
		</FieldRow>
	);
}

const axes = [
	{ name: "x", mark: "mark-red" },
	{ name: "y", mark: "mark-green" },
	{ name: "z", mark: "mark-blue" },
	{ name: "w", mark: "mark-gray" },
];

export interface EditorInspectorVectorFieldProps extends ComponentFieldOptions {
	asDegrees?: boolean;
}

/** `property` leads to a vector of two, three or four components. */
export function EditorInspectorVectorField(props: EditorInspectorVectorFieldProps) {
	const vector = readValue(props) as object; // the caller names a vector
	const count = "w" in vector ? 4 : "z" in vector ? 3 : 2;
	return <ComponentsField {...props} components={axes.slice(0, count)} />;
}
