/*
 * Styles Radix radio buttons and the grid that holds them.
 */
import { RadioGroup as Parts } from "radix-ui";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";
import { styled } from "./styled.tsx";

export const RadioGroup = styled(Parts.Root, "grid gap-2");

export function RadioGroupItem({ className, ...props }: ComponentProps<typeof Parts.Item>) {
	// Radix renders the indicator only while the item is checked, so the dot needs no hidden
	// state. The class name follows the spread and is merged.
	return (
		<Parts.Item
			{...props}
			className={cn(
				"grid size-4 shrink-0 place-content-center rounded-full border border-input bg-field transition-colors disabled:opacity-50 data-[state=checked]:border-primary data-[state=checked]:bg-primary",
				className,
			)}
		>
			<Parts.Indicator className="size-1.5 rounded-full bg-primary-foreground" />
		</Parts.Item>
	);
}
