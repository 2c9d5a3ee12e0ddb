/*
 * Passes the group and the panel of react-resizable-panels on unchanged and draws their separator
 * as a thin line.
 */
import type { ComponentProps } from "react";
import { Group, Panel, Separator } from "react-resizable-panels";
import { cn } from "./class-names.ts";

/** Panels beside or above each other, with handles between them. Sizes and limits are percentages ("25%"). */
export const ResizablePanelGroup = Group;
export const ResizablePanel = Panel;

/**
 * The line is one pixel thick, but its `after` element reaches 0.25rem beyond it on both sides,
 * which makes it easier to hit. A horizontal separator swaps the axes.
 */
export function ResizableHandle({ className, ...props }: ComponentProps<typeof Separator>) {
	return (
		<Separator
			{...props}
			className={cn(
				"relative w-px shrink-0 bg-border transition-colors after:absolute after:inset-y-0 after:-left-1 after:-right-1 hover:bg-ring focus-visible:bg-ring focus-visible:outline-none aria-[orientation=horizontal]:h-px aria-[orientation=horizontal]:w-full aria-[orientation=horizontal]:after:inset-x-0 aria-[orientation=horizontal]:after:-top-1 aria-[orientation=horizontal]:after:-bottom-1",
				className,
			)}
		/>
	);
}
