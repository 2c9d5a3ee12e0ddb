import { useLayoutEffect, useRef } from "react";
import { cn } from "../../../ui/class-names.ts";
import { TimeHead } from "../../timeline/look.tsx";
import { MovingCursor } from "../../timeline/moving-cursor.ts";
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

/** Stands at the current time. Nothing else is drawn for it while the film plays. */
export function CinematicEditorTracker({ session, scale, translationX = 0, className, hasHead }: CursorProps) {
	const element = useRef<HTMLDivElement>(null);
	useLayoutEffect(() => {
		const moving = new MovingCursor(element.current!, (frame) => frame * scale + translationX);
		moving.place(session.shownTime, session.playingUntil);
		const observer = session.onTimeChanged.add((time) => moving.follow(time, session.playingUntil));
		return () => {
			moving.stop();
			session.onTimeChanged.remove(observer);
		};
	}, [session, scale, translationX]);
	return (
		<div
			ref={element}
			aria-hidden
			data-testid="cinematic-time"
			className={cn("pointer-events-none absolute inset-y-0 left-0 z-20 w-px bg-primary will-change-transform", className)}
		>
			{hasHead && <TimeHead className="bottom-0" />}
		</div>
	);
}
