/*
 * Draws a small rounded label whose colours come from a variant; the class list is exported too,
 * so other elements can look the same.
 */
import { cva, type VariantProps } from "class-variance-authority";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

export const badgeVariants = cva(
	"inline-flex w-fit shrink-0 items-center gap-1 rounded-full border border-transparent px-2 text-xs font-medium leading-[18px] [&_svg]:size-3",
	{
		variants: {
			variant: {
				default: "bg-primary text-primary-foreground",
				secondary: "bg-secondary text-secondary-foreground",
				outline: "border-input",
				warning: "bg-warning text-black",
				destructive: "bg-destructive text-destructive-foreground",
			},
		},
		defaultVariants: { variant: "default" },
	},
);

/**
 * The caller's classes come last and win over those of the variant. An omitted variant falls back
 * to the default one.
 */
export function Badge({ variant, className, ...props }: ComponentProps<"span"> & VariantProps<typeof badgeVariants>) {
	return <span {...props} className={cn(badgeVariants({ variant }), className)} />;
}
