/*
 * Renders a button that acts as a switch, with its state either in the parent or in itself. A
 * given `checked` wins over the own state.
 */
import { type ComponentProps, useState } from "react";
import { cn } from "./class-names.ts";

export interface SwitchProps extends Omit<ComponentProps<"button">, "onChange"> {
	checked?: boolean;
	/** Use this if the parent has no state for it. */
	defaultChecked?: boolean;
	onCheckedChange?: (checked: boolean) => void;
}

export function Switch({ checked, defaultChecked = false, onCheckedChange, onClick, className, ...props }: SwitchProps) {
	const [own, setOwn] = useState(defaultChecked);
	const isOn = checked ?? own;
	return (
		<button
			type="button"
			role="switch"
			aria-checked={isOn}
			data-state={isOn ? "checked" : "unchecked"}
			{...props}
			onClick={(event) => {
				// The caller's handler runs first and can prevent the change with
				// `preventDefault`.
				onClick?.(event);
				if (!event.defaultPrevented) {
					// With `checked` given, this doesn't change what is shown: the switch moves
					// once the parent passes the new value.
					setOwn(!isOn);
					onCheckedChange?.(!isOn);
				}
			}}
			className={cn(
				"inline-flex h-4 w-7 shrink-0 items-center rounded-full p-0.5 transition-colors focus-visible:outline-offset-1 disabled:opacity-50",
				isOn ? "justify-end bg-primary" : "bg-input",
				className,
			)}
		>
			<span className="size-3 rounded-full bg-white shadow-sm" />
		</button>
	);
}
