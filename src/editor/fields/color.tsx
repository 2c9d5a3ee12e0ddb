import { useReducer, useRef } from "react";
import { isColor4 } from "../../tools/guards/math.ts";
import { ColorPicker } from "../../ui/color-picker.tsx";
import { formatHex, type Rgba } from "../../ui/hex-color.ts";
import { PopoverButton } from "../../ui/popover-button.tsx";
import { showDragged } from "./drag-layer.ts";
import { FieldControls, FieldRow, nameOf } from "./field-row.tsx";
import { NumberInput } from "./number-input.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";
import { readValue, recordEdit } from "./value.ts";

/** The engine's colours of three and four channels. */
export interface EditableColor {
	r: number;
	g: number;
	b: number;
	a?: number;
	clone(): EditableColor;
}

export interface EditorInspectorColorFieldProps extends EditorInspectorFieldOptions {
	/** Channels may leave the range from 0 to 1. */
	noClamp?: boolean;
	noColorPicker?: boolean;
	onChange?: (color: EditableColor) => void;
	onFinishChange?: (color: EditableColor, oldColor: EditableColor) => void;
}

const channels = [
	{ name: "r", mark: "mark-red" },
	{ name: "g", mark: "mark-green" },
	{ name: "b", mark: "mark-blue" },
	{ name: "a", mark: "mark-gray" },
] as const;

const differs = (one: EditableColor, other: EditableColor) => channels.some(({ name }) => one[name] !== other[name]);

function writeChannels(color: EditableColor, { r, g, b, a }: Rgba | EditableColor) {
	Object.assign(color, { r, g, b }, color.a === undefined || a === undefined ? {} : { a });
}

/**
 * Edits the channels of the colour in place. Displaying a colour doesn't change it, even if it is out of range: only channels
 * that the user edits or picks are clamped to 0 to 1.
 */
export function EditorInspectorColorField(props: EditorInspectorColorFieldProps) {
	const { label, tooltip, noClamp, noColorPicker, onChange, onFinishChange, ...edited } = props;
	const { property, follow } = edited;
	const color = readValue(edited) as EditableColor; // the caller names a colour
	const [picks, countPick] = useReducer((count: number) => count + 1, 0);
	const swatch = useRef<HTMLSpanElement>(null);
	/** The colour at the last commit, and the object that it belongs to. */
	const last = useRef({ color, committed: color.clone() });
	if (last.current.color !== color) {
		last.current = { color, committed: color.clone() };
	}
	const isPicking = useRef(false);
	const hasAlpha = isColor4(color);

	/** Without redrawing the field. */
	const showSwatch = () => {
		const element = swatch.current;
		const isDragged =
			element &&
			showDragged(element, "chequered", (context, width, height) => {
				context.clearRect(0, 0, width, height);
				context.fillStyle = formatHex(color, hasAlpha);
				context.fillRect(0, 0, width, height);
			});
		if (!isDragged) {
			element?.style.setProperty("background-color", formatHex(color, hasAlpha));
		}
	};

	const finish = () => {
		showSwatch();
		const before = last.current.committed;
		last.current.committed = color.clone();
		onFinishChange?.(color, before);
	};

	/** An undo may have changed the colour since the last commit. */
	const pick = (picked: Rgba) => {
		if (!isPicking.current) {
			isPicking.current = true;
			last.current.committed = color.clone();
		}
		writeChannels(color, picked);
		follow?.();
	};

	const finishPick = (picked: Rgba) => {
		pick(picked);
		isPicking.current = false;
		const [before, after] = [last.current.committed, color.clone()];
		if (differs(before, after)) {
			recordEdit(edited, before, after, (values) => {
				// By then another object may hold the colour, or none: the input of a graph can get another type.
				const present = readValue(edited) as Partial<EditableColor> | null | undefined;
				if (present?.clone && present.r !== undefined) {
					writeChannels(present as EditableColor, values);
					follow?.();
				}
			});
		}
		finish();
		countPick();
	};

	const cancelPick = () => {
		isPicking.current = false;
		writeChannels(color, last.current.committed);
		follow?.();
		onChange?.(color);
		countPick();
	};

	const bounds = noClamp ? {} : { min: 0, max: 1 };
	return (
		<FieldRow label={label} tooltip={tooltip} isWide>
			<FieldControls>
				{channels.slice(0, noColorPicker && hasAlpha ? 4 : 3).map(({ name, mark }) => (
					<NumberInput
						// The numbers follow the picker.
						key={`${name}${picks}`}
						{...edited}
						{...bounds}
						property={`${property}.${name}`}
						name={`${nameOf(label, property)} ${name}`}
						mark={mark}
						onChange={() => {
							onChange?.(color);
							showSwatch();
						}}
						onFinishChange={finish}
					/>
				))}
				{!noColorPicker && (
					<PopoverButton
						modal
						aria-label={`${nameOf(label, property)} picker`}
						className="chequered size-6 shrink-0 overflow-hidden rounded-md border"
						layer={{ side: "left", className: "w-auto" }}
						content={() => (
							<ColorPicker
								color={formatHex(color, hasAlpha)}
								alpha={hasAlpha}
								onChange={(picked) => {
									pick(picked);
									onChange?.(color);
									countPick();
								}}
								onFinish={finishPick}
								onCancel={cancelPick}
							/>
						)}
					>
						<span ref={swatch} className="block size-full" style={{ backgroundColor: formatHex(color, hasAlpha) }} />
					</PopoverButton>
				)}
			</FieldControls>
		</FieldRow>
	);
}
