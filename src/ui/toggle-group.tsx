/*
 * Toggle buttons in a row on a common muted background. The items take their look from the
 * variants of the single toggle, so a change there shows here too.
 */
import type { VariantProps } from "class-variance-authority";
import { ToggleGroup as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";
import { styled } from "./styled.tsx";
import { toggleVariants } from "./toggle.tsx";

export const ToggleGroup = styled(Parts.Root, "inline-flex w-fit items-center gap-0.5 rounded-lg bg-muted p-0.5");

/**
 * Small unless told otherwise, while the variants themselves default to the taller size.
 */
export function ToggleGroupItem({
	variant,
	size = "sm",
	className,
	...props
}: ComponentProps<typeof Parts.Item> & VariantProps<typeof toggleVariants>) {
	return <Parts.Item {...props} className={cn(toggleVariants({ variant, size }), "px-2", className)} />;
}
