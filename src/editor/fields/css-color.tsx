import { ColorPicker } from "../../ui/color-picker.tsx";
import { formatHex, type Rgba } from "../../ui/hex-color.ts";
import { Input } from "../../ui/input.tsx";
import { PopoverButton } from "../../ui/popover-button.tsx";
import { useBoundValue } from "./bound-value.ts";
import { FieldControls, FieldRow, nameOf } from "./field-row.tsx";
import { leaveWithEnter } from "./leave-with-enter.ts";
import type { EditorInspectorFieldOptions } from "./options.ts";

/** Converts any CSS colour to hexadecimal, with two digits for each channel. */
function toHex(color: string): string {
	const context = new OffscreenCanvas(1, 1).getContext("2d")!; // no other kind of context was requested
	context.fillStyle = color;
	context.fillRect(0, 0, 1, 1);
	const [r = 0, g = 0, b = 0, a = 0] = [...context.getImageData(0, 0, 1, 1).data].map((channel) => channel / 255);
	return formatHex({ r, g, b, a }, true);
}

const toCss = (color: Rgba) => formatHex(color, color.a < 1);

/** A CSS colour: "white", "#1d1f26", "rgb(0 0 0 / 50%)". An empty text means none. */
export function EditorInspectorCssColorField({ label, tooltip, ...binding }: EditorInspectorFieldOptions) {
	const color = useBoundValue(binding, "");
	const name = nameOf(label, binding.property);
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
						/>
					)}
				>
					<span className="block size-full" style={{ background: color.value || "none" }} />
				</PopoverButton>
				<Input
					aria-label={name}
					placeholder="None"
					spellCheck={false}
					className="h-6 min-w-0 flex-1 text-sm"
					value={color.value}
					data-takes-escape={color.isEdited || undefined}
					onChange={(event) => color.change(event.target.value)}
					onBlur={() => color.commit()}
					onKeyDown={(event) => {
						leaveWithEnter(event);
						if (event.key === "Escape") {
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
