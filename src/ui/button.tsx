/*
 * Defines the look of buttons as a class list by variant and size, and a component that applies it
 * to a button or to its only child. The class list is exported, so that parts which render their
 * own element can share the look.
 */
import { cva, type VariantProps } from "class-variance-authority";
import { Slot } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";

/**
 * Icons get a size only if they don't bring a class with "size-" of their own. They ignore the
 * pointer, so that clicks hit the button itself.
 */
export const buttonVariants = cva(
	"inline-flex shrink-0 items-center justify-center gap-1.5 whitespace-nowrap rounded-md border font-medium transition-colors disabled:pointer-events-none disabled:opacity-50 [&_svg:not([class*='size-'])]:size-4 [&_svg]:pointer-events-none [&_svg]:shrink-0",
	{
		variants: {
			variant: {
				default: "border-transparent bg-primary text-primary-foreground hover:bg-primary/85 active:bg-primary/75",
				secondary: "border-transparent bg-secondary text-secondary-foreground hover:bg-secondary/75 active:bg-secondary/60",
				outline: "border-input bg-transparent hover:bg-accent active:bg-accent/70",
				ghost: "border-transparent hover:bg-accent active:bg-accent/70",
				destructive: "border-transparent bg-destructive text-destructive-foreground hover:bg-destructive/85 active:bg-destructive/75",
				link: "border-transparent text-link underline-offset-4 hover:underline",
			},
			size: {
				default: "h-7 px-3",
				sm: "h-6 px-2 text-sm",
				lg: "h-9 px-5",
				icon: "size-7",
				"icon-sm": "size-6 [&_svg:not([class*='size-'])]:size-3.5",
			},
		},
		defaultVariants: { variant: "default", size: "default" },
	},
);

export interface ButtonProps extends ComponentProps<"button">, VariantProps<typeof buttonVariants> {
	/** Renders the only child with the button's style and properties, instead of a button element. */
	asChild?: boolean;
}

/** Buttons with only an icon show their name as a tooltip. For one with a `Tooltip` of its own, pass `title=""`. */
export function Button({ variant, size, className, asChild, ...props }: ButtonProps) {
	const Part = asChild ? Slot.Root : "button";
	// Only the sizes "icon" and "icon-sm" take their tooltip from `aria-label`. It is set before
	// the other properties, so a `title` from the caller replaces it, even an empty one.
	const name = size?.startsWith("icon") ? props["aria-label"] : undefined;
	// Inside a form, a button without a type would submit it. The caller can still pass
	// `type="submit"`, since its properties come later.
	return (
		<Part {...(asChild ? {} : { type: "button" })} title={name} {...props} className={cn(buttonVariants({ variant, size }), className)} />
	);
}
