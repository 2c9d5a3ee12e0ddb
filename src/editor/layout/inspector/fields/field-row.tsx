import { Info } from "lucide-react";
import type { ReactNode } from "react";
import { readElementText } from "../../../../ui/element-text.ts";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../../ui/tooltip.tsx";

export interface FieldRowProps {
	label?: ReactNode;
	tooltip?: ReactNode;
	/** The label is muted while the pointer is elsewhere. */
	grayLabel?: boolean;
	children: ReactNode;
}

/** A third for the label, two thirds for the control; without a label all of it. */
export function FieldRow({ label, tooltip, grayLabel, children }: FieldRowProps) {
	if (!label) {
		return <div className="flex w-full items-center">{children}</div>;
	}
	return (
		<div className="group flex min-h-6 w-full items-center gap-2 px-1">
			<div className={grayLabel ? grayLabelLook : labelLook}>
				<span className="truncate" title={typeof label === "string" ? label : undefined}>
					{label}
				</span>
				{tooltip && <FieldTooltip>{tooltip}</FieldTooltip>}
			</div>
			<div className="flex w-2/3 min-w-0 items-center gap-1">{children}</div>
		</div>
	);
}

/** What a control is called for those who don't see its label. */
export const nameOf = (label: ReactNode, property: string) => readElementText(label) || property;

const labelLook = "flex w-1/3 min-w-0 items-center gap-1";
const grayLabelLook = `${labelLook} text-muted-foreground transition-colors group-hover:text-foreground`;

/** An information icon that explains at once. */
export function FieldTooltip({ children }: { children: ReactNode }) {
	return (
		<Tooltip>
			<TooltipTrigger asChild>
				<Info
					tabIndex={0}
					aria-label="Information"
					className="size-3.5 shrink-0 rounded-full text-muted-foreground hover:text-foreground"
				/>
			</TooltipTrigger>
			<TooltipContent>{children}</TooltipContent>
		</Tooltip>
	);
}
