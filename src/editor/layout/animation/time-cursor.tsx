import { type PointerEvent, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../ui/tooltip.tsx";
import { followDrag } from "../../timeline/drag.ts";
import { describeTime, toWholeFrame } from "../../timeline/frames.ts";
import { TimeHead } from "../../timeline/look.tsx";
import { MovingCursor } from "../../timeline/moving-cursor.ts";
import type { EditorAnimation } from "./animation.tsx";

interface TimeProps {
	animationEditor: EditorAnimation;
	scale: number;
	/** What holds the tracks. */
	scroller: RefObject<HTMLElement | null>;
	/** Where frame 0 is while nothing is scrolled, and how high the ruler is. */
	start: number;
	rulerHeight: number;
}

/** The time cursor: a marker on the ruler, and the line below it. It lies over the tracks, and nothing is drawn for it. */
export function EditorAnimationTracker({ animationEditor, scale, scroller, start, rulerHeight }: TimeProps) {
	const layer = useRef<HTMLDivElement>(null);
	const cursor = useRef<HTMLDivElement>(null);
	const [heldTime, setHeldTime] = useState<number | null>(null);

	useLayoutEffect(() => {
		const element = scroller.current!;
		const moving = new MovingCursor(cursor.current!, (frame) => start + frame * scale - element.scrollLeft);
		const place = () => moving.place(animationEditor.currentTime, animationEditor.playingUntil);
		const follow = (time: number) => {
			const { playingUntil } = animationEditor;
			moving.follow(time, playingUntil);
			if (playingUntil === null) {
				cursor.current!.ariaValueNow = String(time);
			}
		};
		place();
		// The bars for scrolling stay free.
		Object.assign(layer.current!.style, {
			right: `${element.offsetWidth - element.clientWidth}px`,
			bottom: `${element.offsetHeight - element.clientHeight}px`,
		});
		element.addEventListener("scroll", place, { passive: true });
		const observer = animationEditor.onTimeChanged.add(follow);
		return () => {
			moving.stop();
			element.removeEventListener("scroll", place);
			animationEditor.onTimeChanged.remove(observer);
		};
	});

	const press = (event: PointerEvent) => {
		event.stopPropagation();
		if (event.button !== 0) {
			return;
		}
		// While it plays, the time stays where it is grabbed.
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
		<div ref={layer} className="pointer-events-none absolute top-0 left-60 z-30 overflow-hidden">
			<Tooltip open={heldTime !== null}>
				<TooltipTrigger asChild>
					<div
						ref={cursor}
						role="slider"
						tabIndex={-1}
						aria-label="Current time"
						aria-valuenow={animationEditor.currentTime}
						className="h-full w-0 outline-none will-change-transform"
					>
						<div className="absolute" style={{ top: rulerHeight }}>
							<TimeHead className="pointer-events-auto bottom-0 cursor-ew-resize" onPointerDown={press} />
						</div>
						{/* Wide enough to be hit, and as fine as that of a film. */}
						<div
							className="absolute bottom-0 -left-[1.5px] w-[3px] border-primary/25 border-x bg-primary bg-clip-padding"
							style={{ top: rulerHeight }}
						/>
					</div>
				</TooltipTrigger>
				<TooltipContent className="pointer-events-none text-center tabular-nums" updatePositionStrategy="always">
					<div className="font-semibold">{heldTime}</div>
					{describeTime(heldTime ?? 0)}
				</TooltipContent>
			</Tooltip>
		</div>
	);
}
