import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";
import { dress } from "./dress.tsx";

export function Table({ className, ...props }: ComponentProps<"table">) {
	return (
		<div className="w-full overflow-auto">
			<table {...props} className={cn("w-full caption-bottom", className)} />
		</div>
	);
}

export const TableHeader = dress("thead", "text-sm text-muted-foreground");
export const TableBody = dress("tbody", "[&_tr:last-child]:border-0");
export const TableFooter = dress("tfoot", "border-t bg-muted/50 font-medium");
export const TableRow = dress("tr", "border-b transition-colors hover:bg-accent/50 data-[state=selected]:bg-selection");
export const TableHead = dress("th", "h-7 px-2 text-left align-middle font-medium");
export const TableCell = dress("td", "px-2 py-1 align-middle");
export const TableCaption = dress("caption", "mt-2 text-sm text-muted-foreground");
