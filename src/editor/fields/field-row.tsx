import { Info } from "lucide-react";
import type { ReactNode } from "react";
import { readElementText } from "../../ui/element-text.ts";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/tooltip.tsx";
import { useIsFound } from "./search.ts";

export interface FieldRowProps {
	label?: ReactNode;
	tooltip?: ReactNode;
	/** The label is muted while the pointer is elsewhere. */
	grayLabel?: boolean;
	/** For several numbers side by side: in a narrow panel the label stands above them. */
	isWide?: boolean;
	/** One control. */
	children: ReactNode;
}

// Panels have hundreds of rows and are rebuilt after every undo, so each element and each style here matters.
const rowClasses = "group flex min-h-6 w-full items-center gap-2 px-1 text-sm *:last:min-w-0 *:last:flex-1";
/** Less prominent than the value. */
export const labelColor = "text-foreground/80";
/** Panels are narrow: what doesn't fit wraps to the next line. */
export const labelWrap = "py-0.5 whitespace-normal wrap-break-word leading-tight";
// A third, or more where a word needs it.
const labelWidth = "w-min min-w-1/3 max-w-1/2 shrink-0";
const labelClasses = `${labelWidth} ${labelWrap} ${labelColor}`;
const grayLabelClasses = `${labelWidth} ${labelWrap} text-muted-foreground transition-colors group-hover:text-foreground`;

/** This depends on the width of the panel, not of the window. Only rows that need it are containers. */
const wideClasses =
	"@max-xs:flex-col @max-xs:items-stretch @max-xs:gap-0.5 @max-xs:*:first:w-auto @max-xs:*:first:max-w-none @max-xs:*:last:flex-none";

/** A third for the label, two thirds for the control; without a label all of it. */
export function FieldRow({ label, tooltip, grayLabel, isWide, children }: FieldRowProps) {
	const isFound = useIsFound(label);
	if (!isFound) {
		return null;
	}
	if (!label) {
		return children;
	}
	const classes = grayLabel ? grayLabelClasses : labelClasses;
	const row = (
		<div className={isWide ? `${rowClasses} ${wideClasses}` : rowClasses}>
			{tooltip ? (
				<span className={`${classes} flex items-center gap-1`}>
					<span className="min-w-0">{label}</span>
					<FieldTooltip>{tooltip}</FieldTooltip>
				</span>
			) : (
				<span className={classes}>{label}</span>
			)}
			{children}
		</div>
	);
	return isWide ? <div className="@container">{row}</div> : row;
}

/** Several controls in place of one. */
export const FieldControls = ({ children }: { children: ReactNode }) => <div className="flex min-w-0 items-center gap-1">{children}</div>;

/** The accessible name of a control, for screen readers. */
export const nameOf = (label: ReactNode, property: string) => readElementText(label).trim() || property;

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
