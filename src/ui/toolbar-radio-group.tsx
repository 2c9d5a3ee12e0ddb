import { RadioGroup as Parts } from "radix-ui";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "./class-names.ts";
import { styled } from "./styled.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "./tooltip.tsx";

/** A row of icon buttons, one of which is selected. */
export const ToolbarRadioGroup = styled(Parts.Root, "flex items-center gap-1");

export function ToolbarRadioGroupItem({ tooltip, className, ...props }: ComponentProps<typeof Parts.Item> & { tooltip?: ReactNode }) {
	const item = (
		<Parts.Item
			{...props}
			className={cn(
				"grid size-7 shrink-0 place-content-center rounded-md transition-colors hover:bg-muted disabled:pointer-events-none disabled:opacity-50 data-[state=checked]:bg-primary data-[state=checked]:text-primary-foreground [&_svg]:pointer-events-none [&_svg]:size-4",
				className,
			)}
		/>
	);
	if (!tooltip) {
		return item;
	}
	return (
		<Tooltip>
			{/* A separate element, because the tooltip's state attribute would replace that of the item. */}
			<TooltipTrigger asChild>
				<span className="inline-flex">{item}</span>
			</TooltipTrigger>
			<TooltipContent>{tooltip}</TooltipContent>
		</Tooltip>
	);
}
