import { Tooltip, TooltipContent, TooltipTrigger } from "../../../ui/tooltip.tsx";

/** Tells the frame of the key under the pointer. There is one for all keys, since there may be thousands of them. */
export function KeyFrameHint({ frame, left, top }: { frame: number; left: number; top: number }) {
	return (
		<Tooltip open>
			<TooltipTrigger asChild>
				<span className="pointer-events-none absolute size-0" style={{ left, top: top + 4 }} />
			</TooltipTrigger>
			<TooltipContent className="pointer-events-none tabular-nums">{frame}</TooltipContent>
		</Tooltip>
	);
}
