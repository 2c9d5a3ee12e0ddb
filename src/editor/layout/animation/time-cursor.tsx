import { type PointerEvent, type ReactNode, useState } from "react";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../ui/tooltip.tsx";
import { followDrag } from "../../timeline/drag.ts";
import { describeTime, toWholeFrame } from "../../timeline/frames.ts";
import { TimeHead } from "../../timeline/look.tsx";
import { timelineMargin } from "../../timeline/timeline.tsx";
import { useTimeCursor } from "../../timeline/use-time-cursor.ts";
import type { EditorAnimation } from "./animation.tsx";

interface TimeProps {
	animationEditor: EditorAnimation;
	scale: number;
}

/** The time may be far beyond the last key. The cursor then stays at the end of the timeline, which can't be scrolled any farther. */
function WithinTimeline({ children }: { children: ReactNode }) {
	return (
		<div className="pointer-events-none absolute inset-y-0 right-0 z-20 overflow-x-clip" style={{ left: -timelineMargin }}>
			<div className="absolute inset-y-0" style={{ left: timelineMargin }}>
				{children}
			</div>
		</div>
	);
}

/** The head of the time cursor, on the ruler. By it the time is dragged. */
export function EditorAnimationTracker({ animationEditor, scale }: TimeProps) {
	const cursor = useTimeCursor(animationEditor, scale);
	const [heldTime, setHeldTime] = useState<number | null>(null);

	const press = (event: PointerEvent) => {
		event.stopPropagation();
		if (event.button !== 0) {
			return;
		}
		// Grabbing the cursor during playback stops at that time.
		const before = animationEditor.currentTime;
		if (animationEditor.playingUntil !== null) {
			animationEditor.setCurrentTime(before);
		}
		setHeldTime(before);
		const show = (time: number) => {
			animationEditor.setCurrentTime(time);
			setHeldTime(time);
		};
		const end = () => requestAnimationFrame(() => setHeldTime(null));
		followDrag(
			event.nativeEvent,
			{
				move: (pixels) => show(toWholeFrame(before + pixels / scale)),
				finish: end,
				cancel() {
					show(before);
					end();
				},
			},
			{ isImmediate: true },
		);
	};

	return (
		<WithinTimeline>
			<Tooltip open={heldTime !== null}>
				<TooltipTrigger asChild>
					<div
						ref={cursor}
						role="slider"
						tabIndex={-1}
						aria-label="Current time"
						aria-valuenow={animationEditor.currentTime}
						className="absolute inset-y-0 left-0 w-0 outline-none will-change-transform"
					>
						<TimeHead className="pointer-events-auto -bottom-px cursor-ew-resize" onPointerDown={press} />
					</div>
				</TooltipTrigger>
				<TooltipContent className="pointer-events-none text-center tabular-nums" updatePositionStrategy="always">
					<div className="font-semibold">{heldTime}</div>
					{describeTime(heldTime ?? 0)}
				</TooltipContent>
			</Tooltip>
		</WithinTimeline>
	);
}

/** The line below it, through all rows: wide enough to be hit, but looking as thin as that of a cinematic. */
export function TimeLine({ animationEditor, scale }: TimeProps) {
	return (
		<WithinTimeline>
			<div
				ref={useTimeCursor(animationEditor, scale)}
				className="absolute inset-y-0 -left-[1.5px] w-[3px] border-primary/25 border-x bg-primary bg-clip-padding will-change-transform"
			/>
		</WithinTimeline>
	);
}
