import type { ReactNode } from "react";
import { Tooltip, TooltipContent, TooltipTrigger } from "./tooltip.tsx";

interface DisabledReasonProps {
	/** Why it is disabled. */
	disabledReason: string | null;
	side?: "top" | "right";
	children: ReactNode;
}

/** A disabled control gets no pointer events, so the element around it shows the reason. */
export const DisabledReason = ({ disabledReason, side, children }: DisabledReasonProps) => (
	<Tooltip>
		<TooltipTrigger asChild>
			<span className="block">{children}</span>
		</TooltipTrigger>
		{disabledReason && <TooltipContent side={side}>{disabledReason}</TooltipContent>}
	</Tooltip>
);
