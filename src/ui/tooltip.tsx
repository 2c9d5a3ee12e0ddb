/*
 * Tooltips with the app's look: the root holds the state, the trigger opens it, and the content is
 * drawn in a portal.
 */
import { Tooltip as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

/** Opens immediately. The pointer can move into it, to click a link. */
export function Tooltip(props: ComponentProps<typeof Parts.Root>) {
	// With a provider of its own, a tooltip needs none further up.
	return (
		<Parts.Provider delayDuration={0} skipDelayDuration={0}>
			<Parts.Root {...props} />
		</Parts.Provider>
	);
}

export const TooltipTrigger = Parts.Trigger;

export function TooltipContent({ className, ...props }: ComponentProps<typeof Parts.Content>) {
	// The portal keeps scrolling or clipping ancestors from cutting it off. Callers can replace
	// both distances.
	return (
		<Parts.Portal>
			<Parts.Content
				sideOffset={4}
				collisionPadding={8}
				{...props}
				className={cn(
					"z-80 max-w-80 text-balance wrap-anywhere rounded-md border bg-popover px-2 py-1 text-sm text-popover-foreground shadow-layer animate-in fade-in-0 duration-75",
					className,
				)}
			/>
		</Parts.Portal>
	);
}
