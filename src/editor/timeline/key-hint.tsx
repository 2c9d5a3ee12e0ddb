import type { ReactNode } from "react";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/tooltip.tsx";

/** Tells about one key, at its position over the rows. There is one for all keys, since there may be thousands of them. */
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
