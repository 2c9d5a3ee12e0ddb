import { type PointerEvent, useLayoutEffect, useRef, useState } from "react";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../ui/tooltip.tsx";
import { followDrag } from "../../timeline/drag.ts";
import { describeTime, toWholeFrame } from "../../timeline/frames.ts";
import type { EditorAnimation } from "./animation.tsx";

interface TimeProps {
	animationEditor: EditorAnimation;
	scale: number;
}

/** Keeps an element at the current time. Nothing else is drawn for it: while tracks play, the page has no time to lose. */
function useTimePlace<T extends HTMLElement>({ animationEditor, scale }: TimeProps) {
	const element = useRef<T>(null);
	useLayoutEffect(() => {
		const { onTimeChanged } = animationEditor;
		const follow = (time: number) => {
			const { style, ariaValueNow } = element.current!;
			style.transform = `translateX(${time * scale}px)`;
			if (ariaValueNow !== null) {
				element.current!.ariaValueNow = String(time);
			}
		};
		follow(animationEditor.currentTime);
		const observer = onTimeChanged.add(follow);
		return () => void onTimeChanged.remove(observer);
	}, [animationEditor, scale]);
	return element;
}

/** The marker on the ruler. It follows the pointer at once, and tells the time meanwhile. */
export function EditorAnimationTracker({ animationEditor, scale }: TimeProps) {
	const element = useTimePlace<HTMLDivElement>({ animationEditor, scale });
	const [heldTime, setHeldTime] = useState<number | null>(null);

	const press = (event: PointerEvent) => {
		event.stopPropagation();
		if (event.button !== 0) {
			return;
		}
		animationEditor.stop();
		const start = animationEditor.currentTime;
		setHeldTime(start);
		const show = (time: number) => {
			animationEditor.setCurrentTime(time);
			setHeldTime(time);
		};
		const end = () => requestAnimationFrame(() => setHeldTime(null));
		followDrag(
			event.nativeEvent,
			{
				move: (pixels) => show(toWholeFrame(start + pixels / scale)),
				finish: end,
				cancel() {
					show(start);
					end();
				},
			},
			{ isImmediate: true },
		);
	};

	return (
		<Tooltip open={heldTime !== null}>
			<TooltipTrigger asChild>
				<div
					ref={element}
					role="slider"
					tabIndex={-1}
					aria-label="Current time"
					aria-valuenow={animationEditor.currentTime}
					className="absolute bottom-0 left-0 z-10 h-full w-0 outline-none will-change-transform"
					onPointerDown={press}
				>
					<div className="absolute bottom-0 h-4 w-3 -translate-x-1/2 cursor-ew-resize rounded-t-sm bg-primary [clip-path:polygon(0_0,100%_0,100%_60%,50%_100%,0_60%)]" />
				</div>
			</TooltipTrigger>
			<TooltipContent className="pointer-events-none text-center tabular-nums" updatePositionStrategy="always">
				<div className="font-semibold">{heldTime}</div>
				{describeTime(heldTime ?? 0)}
			</TooltipContent>
		</Tooltip>
	);
}

/** The line below the marker, through all rows. */
export function TimeLine({ animationEditor, scale, top }: TimeProps & { top: number }) {
	const element = useTimePlace<HTMLDivElement>({ animationEditor, scale });
	return (
		<div className="pointer-events-none absolute right-0 bottom-0 left-63 z-10" style={{ top }}>
			<div
				ref={element}
				className="pointer-events-auto absolute inset-y-0 -left-[1.5px] w-[3px] bg-primary/80 will-change-transform"
				onPointerDown={(event) => event.stopPropagation()}
			/>
		</div>
	);
}
