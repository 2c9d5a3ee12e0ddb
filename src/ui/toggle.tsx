/*
 * Defines the look of toggle buttons, and a single button that has it. The variants are exported
 * because toggle groups use them for their items.
 */
import { cva, type VariantProps } from "class-variance-authority";
import { Toggle as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

/**
 * The pressed look follows the data-state attribute that Radix sets, so no state is needed here.
 * Icons get size-4 unless their own class contains "size-".
 */
export const toggleVariants = cva(
	"inline-flex shrink-0 cursor-default items-center justify-center gap-1.5 rounded-md transition-colors hover:bg-accent disabled:pointer-events-none disabled:opacity-50 data-[state=on]:bg-primary data-[state=on]:text-primary-foreground [&_svg:not([class*='size-'])]:size-4 [&_svg]:shrink-0",
	{
		variants: {
			variant: { default: "", outline: "border border-input data-[state=on]:border-primary" },
			size: { default: "h-7 min-w-7 px-1.5", sm: "h-6 min-w-6 px-1", lg: "h-9 min-w-9 px-2.5" },
		},
		defaultVariants: { variant: "default", size: "default" },
	},
);

export function Toggle({ variant, size, className, ...props }: ComponentProps<typeof Parts.Root> & VariantProps<typeof toggleVariants>) {
	return <Parts.Root {...props} className={cn(toggleVariants({ variant, size }), className)} />;
}
