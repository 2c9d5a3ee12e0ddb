import { cn } from "../../../ui/class-names.ts";
import { TimeHead } from "../../timeline/look.tsx";
import { useTimeCursor } from "../../timeline/use-time-cursor.ts";
import type { CinematicSession } from "./session.ts";

interface CursorProps {
	session: CinematicSession;
	/** Pixels per frame, and where frame 0 is. */
	scale: number;
	translationX?: number;
	className?: string;
	/** Its head, in the bar above. */
	hasHead?: boolean;
}

/** Stands at the current time. */
export function CinematicEditorTracker({ session, scale, translationX, className, hasHead }: CursorProps) {
	return (
		<div
			ref={useTimeCursor(session, scale, translationX)}
			aria-hidden
			data-testid="cinematic-time"
			className={cn("pointer-events-none absolute inset-y-0 left-0 z-20 w-px bg-primary will-change-transform", className)}
		>
			{hasHead && <TimeHead className="bottom-0" />}
		</div>
	);
}
