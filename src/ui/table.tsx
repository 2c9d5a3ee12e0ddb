/*
 * Gives the HTML table elements a common look and passes their properties on.
 */
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";
import { styled } from "./styled.tsx";

/**
 * The wrapper scrolls when the table is too wide. Properties and class names go to the table, not
 * to the wrapper.
 */
export function Table({ className, ...props }: ComponentProps<"table">) {
	return (
		<div className="w-full overflow-auto">
			<table {...props} className={cn("w-full caption-bottom", className)} />
		</div>
	);
}

export const TableHeader = styled("thead", "text-sm text-muted-foreground");
/**
 * Each row draws a line below itself, which the last one doesn't need.
 */
export const TableBody = styled("tbody", "[&_tr:last-child]:border-0");
export const TableFooter = styled("tfoot", "border-t bg-muted/50 font-medium");
/**
 * The caller marks a selected row with `data-state="selected"`.
 */
export const TableRow = styled("tr", "border-b transition-colors hover:bg-accent/50 data-[state=selected]:bg-selection");
export const TableHead = styled("th", "h-7 px-2 text-left align-middle font-medium");
export const TableCell = styled("td", "px-2 py-1 align-middle");
export const TableCaption = styled("caption", "mt-2 text-sm text-muted-foreground");
