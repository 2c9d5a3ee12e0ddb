import type { ReactNode } from "react";
import { Tooltip, TooltipContent, TooltipTrigger } from "./tooltip.tsx";

interface DisabledReasonProps {
	/** Why it is off. */
	disabledReason: string | null;
	side?: "top" | "right";
	children: ReactNode;
}

/** A disabled control gets no pointer events: the element around it says why. */
export const DisabledReason = ({ disabledReason, side, children }: DisabledReasonProps) => (
	<Tooltip>
		<TooltipTrigger asChild>
			<span className="block">{children}</span>
		</TooltipTrigger>
		{disabledReason && <TooltipContent side={side}>{disabledReason}</TooltipContent>}
	</Tooltip>
);
