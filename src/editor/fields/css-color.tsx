/*
 * Edits a CSS colour in two ways, through a picker in a popover and through a text input, both
 * bound to one value. Each change is written at once, and a commit or cancel then ends the edit.
 * The picker needs hexadecimal, which is obtained by painting the text on a canvas of one pixel;
 * what it picks is turned back into text.
 */
import { ColorPicker } from "../../ui/color-picker.tsx";
import { formatHex, type Rgba } from "../../ui/hex-color.ts";
import { Input } from "../../ui/input.tsx";
import { PopoverButton } from "../../ui/popover-button.tsx";
import { useBoundValue } from "./bound-value.ts";
import { FieldControls, FieldRow, nameOf } from "./field-row.tsx";
import { leaveWithEnter, takesBack } from "./leave-with-enter.ts";
import type { EditorInspectorFieldOptions } from "./options.ts";

/** Converts any CSS colour to hexadecimal, with two digits for each channel. */
function toHex(color: string): string {
	// The browser itself reads the colour, so names and functions work alike. A text that it can't
	// read leaves the fill style as it was, which is black on a new canvas.
	const context = new OffscreenCanvas(1, 1).getContext("2d")!; // no other kind of context was requested
	context.fillStyle = color;
	context.fillRect(0, 0, 1, 1);
	const [r = 0, g = 0, b = 0, a = 0] = [...context.getImageData(0, 0, 1, 1).data].map((channel) => channel / 255);
	return formatHex({ r, g, b, a }, true);
}

const toCss = (color: Rgba) => formatHex(color, color.a < 1);

export interface CssColorOptions extends EditorInspectorFieldOptions {
	/** An empty text means none. */
	mayBeEmpty?: boolean;
}

/** A CSS colour: "white", "#1d1f26", "rgb(0 0 0 / 50%)". */
export function EditorInspectorCssColorField({ label, tooltip, mayBeEmpty = false, ...binding }: CssColorOptions) {
	const color = useBoundValue(binding, "");
	const name = nameOf(label, binding.property);
	// CSS.supports rejects an empty text, so mayBeEmpty alone decides about that one. Leaving the
	// input commits or cancels by this result.
	const isValid = color.value === "" ? mayBeEmpty : CSS.supports("color", color.value);
	return (
		<FieldRow label={label} tooltip={tooltip}>
			<FieldControls>
				<PopoverButton
					modal
					aria-label={`${name} picker`}
					className="chequered size-6 shrink-0 overflow-hidden rounded-md border border-input"
					layer={{ side: "left", className: "w-auto" }}
					content={() => (
						<ColorPicker
							alpha
							color={toHex(color.value || "white")}
							onChange={(picked) => color.change(toCss(picked))}
							onFinish={() => color.commit()}
							onCancel={() => color.cancel()}
						/>
					)}
				>
					<span className="block size-full" style={{ background: color.value || "none" }} />
				</PopoverButton>
				<Input
					aria-label={name}
					placeholder={mayBeEmpty ? "None" : undefined}
					spellCheck={false}
					className="h-6 min-w-0 flex-1 text-sm"
					value={color.value}
					data-takes-escape={color.isEdited || undefined}
					onChange={(event) => color.change(event.target.value)}
					// A menu would show such a text in the colour of what lies behind it.
					onBlur={() => (isValid ? color.commit() : color.cancel())}
					onKeyDown={(event) => {
						leaveWithEnter(event);
						if (takesBack(event)) {
							// This has to come before the blur, whose handler would commit a valid
							// text that is still being edited.
							color.cancel();
							event.currentTarget.blur();
						}
					}}
					onKeyUp={leaveWithEnter}
				/>
			</FieldControls>
		</FieldRow>
	);
}
