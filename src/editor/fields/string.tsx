/*
 * Edits a text property in a single-line input or, with `multiline`, a textarea. Each keystroke
 * goes through `change` to the bound value and then to `onChange`; leaving the field commits. Only
 * the single-line input reacts to the keys that leave the field or take the edit back.
 */
import { Input } from "../../ui/input.tsx";
import { Textarea } from "../../ui/textarea.tsx";
import { useBoundValue } from "./bound-value.ts";
import { FieldRow, nameOf } from "./field-row.tsx";
import { leaveWithEnter, takesBack } from "./leave-with-enter.ts";
import type { EditorInspectorFieldOptions } from "./options.ts";

export interface EditorInspectorStringFieldProps extends EditorInspectorFieldOptions {
	multiline?: boolean;
	onChange?: (text: string) => void;
}

export function EditorInspectorStringField({ label, tooltip, multiline, onChange, ...binding }: EditorInspectorStringFieldProps) {
	const text = useBoundValue(binding, "");
	const change = (value: string) => {
		text.change(value);
		onChange?.(value);
	};
	const common = {
		"aria-label": nameOf(label, binding.property),
		value: text.value,
		onChange: (event: { target: { value: string } }) => change(event.target.value),
		onBlur: () => text.commit(),
	};
	return (
		<FieldRow label={label} tooltip={tooltip}>
			{multiline ? (
				<Textarea {...common} />
			) : (
				<Input
					{...common}
					className="h-6 text-sm"
					data-takes-escape={text.isEdited || undefined}
					onKeyDown={(event) => {
						// Handles key down here and key up below, so it sees both halves of a key
						// press.
						leaveWithEnter(event);
						if (takesBack(event)) {
							// Cancelled before the blur, because blurring runs `onBlur`, which
							// would otherwise commit the typed text.
							if (text.isEdited) {
								text.cancel();
								onChange?.(text.value);
							}
							event.currentTarget.blur();
						}
					}}
					onKeyUp={leaveWithEnter}
				/>
			)}
		</FieldRow>
	);
}
