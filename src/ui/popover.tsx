/*
 * Gives Radix popovers their look and a portal, so that a clipping ancestor doesn't cut them off.
 */
import { Popover as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";
import { leaveEscapeToField } from "./dialog-parts.tsx";

export const Popover = Parts.Root;
export const PopoverTrigger = Parts.Trigger;
export const PopoverAnchor = Parts.Anchor;
export const PopoverClose = Parts.Close;

export function PopoverContent({ className, ...props }: ComponentProps<typeof Parts.Content>) {
	// The spread follows the defaults, so a caller can replace them, even the Escape handler. The
	// class name comes after it and is merged instead.
	return (
		<Parts.Portal>
			<Parts.Content
				align="center"
				sideOffset={4}
				collisionPadding={8}
				onEscapeKeyDown={leaveEscapeToField}
				{...props}
				className={cn(
					"z-50 max-h-(--radix-popover-content-available-height) w-72 overflow-auto rounded-lg border bg-popover p-3 text-popover-foreground shadow-layer outline-none layer-motion",
					className,
				)}
			/>
		</Parts.Portal>
	);
}
