/*
 * Styles the Radix checkbox with three looks: empty, checked and undetermined. Both icons are
 * rendered inside the indicator, and CSS picks one by the `data-state` of the root, which is why
 * the root carries the `group` class. The state itself stays with Radix or the caller.
 */
import { Check, Minus } from "lucide-react";
import { Checkbox as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

export function Checkbox({ className, ...props }: ComponentProps<typeof Parts.Root>) {
	return (
		<Parts.Root
			{...props}
			className={cn(
				"group grid size-4 shrink-0 place-content-center rounded-sm border border-input bg-field text-primary-foreground transition-colors disabled:opacity-50 data-[state=checked]:border-primary data-[state=checked]:bg-primary data-[state=indeterminate]:border-primary data-[state=indeterminate]:bg-primary",
				className,
			)}
		>
			<Parts.Indicator>
				<Minus strokeWidth={3} className="hidden size-3 group-data-[state=indeterminate]:block" />
				<Check strokeWidth={3} className="size-3 group-data-[state=indeterminate]:hidden" />
			</Parts.Indicator>
		</Parts.Root>
	);
}
