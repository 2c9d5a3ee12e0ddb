import { useRef } from "react";
import { isDomTextInputFocused } from "../../tools/dom.ts";
import { Switch } from "../../ui/switch.tsx";
import { useBoundValue } from "./bound-value.ts";
import { FieldTooltip, labelColor, labelWrap, nameOf } from "./field-row.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";
import { useIsFound } from "./search.ts";
import type { ValueConversion } from "./value.ts";

export interface EditorInspectorSwitchFieldProps extends EditorInspectorFieldOptions {
	disabled?: boolean;
	/** Where the object holds something else than true and false. */
	convert?: ValueConversion;
	onChange?: (value: boolean) => void;
}

/** The whole row is the switch; each click is an edit of its own. */
export function EditorInspectorSwitchField({ label, tooltip, disabled, onChange, ...binding }: EditorInspectorSwitchFieldProps) {
	const state = useBoundValue(binding, false);
	const isOn = Boolean(state.value);
	const isFound = useIsFound(label);
	const endsTyping = useRef(false);
	const toggle = () => {
		if (!disabled) {
			state.change(!isOn);
			onChange?.(!isOn);
			state.commit();
		}
	};
	if (!isFound) {
		return null;
	}
	return (
		<div
			className="flex min-h-6 w-full cursor-default select-none items-center gap-2 rounded-md px-1 text-sm hover:bg-accent/40"
			onPointerDown={() => {
				endsTyping.current = isDomTextInputFocused();
			}}
			onClick={(event) => {
				event.stopPropagation();
				// Many click beside a field to leave it, and don't look at what else is in that row.
				const isBeside = event.target === event.currentTarget || event.target === event.currentTarget.firstChild;
				if (!isBeside || !endsTyping.current) {
					toggle();
				}
			}}
		>
			<span className={`flex min-w-0 grow items-center gap-1 ${labelWrap} ${labelColor} ${disabled ? "opacity-50" : ""}`}>
				<span className="min-w-0">{label}</span>
				{tooltip && (
					<FieldTooltip>
						<div className="whitespace-pre-line">{tooltip}</div>
					</FieldTooltip>
				)}
			</span>
			<Switch aria-label={nameOf(label, binding.property)} checked={isOn} disabled={disabled} />
		</div>
	);
}
