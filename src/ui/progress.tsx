/*
 * Draws a progress bar by scaling a full-width indicator from its left edge.
 */
import { Progress as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

/** A bar from 0 to 100. */
export function Progress({ value, className, ...props }: ComponentProps<typeof Parts.Root>) {
	// A value of 25 gives scaleX(0.25). Null or undefined gives an empty bar.
	return (
		<Parts.Root value={value} {...props} className={cn("h-1.5 w-full overflow-hidden rounded-full bg-muted", className)}>
			<Parts.Indicator
				className="h-full origin-left bg-primary transition-transform"
				style={{ transform: `scaleX(${(value ?? 0) / 100})` }}
			/>
		</Parts.Root>
	);
}
