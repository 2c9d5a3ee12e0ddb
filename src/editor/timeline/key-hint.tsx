import type { ReactNode } from "react";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/tooltip.tsx";

/** A tooltip for the key under the pointer. All keys share a single one, since there may be thousands of them. */
export function KeyHint({ left, top, children }: { left: number; top: number; children: ReactNode }) {
	return (
		<Tooltip open>
			<TooltipTrigger asChild>
				<span className="pointer-events-none absolute size-0" style={{ left, top }} />
			</TooltipTrigger>
			<TooltipContent className="pointer-events-none text-center tabular-nums" updatePositionStrategy="always">
				{children}
			</TooltipContent>
		</Tooltip>
	);
}
