import { type RefObject, useLayoutEffect, useRef } from "react";

interface ZoomedTimeline {
	scroller: RefObject<HTMLElement | null>;
	/** Stands at frame 0, in what is scrolled. */
	content: RefObject<HTMLElement | null>;
	/** Pixels per frame. */
	scale: number;
	getTime(): number;
	/** By the last event. A timeline that gets narrower is pushed back before it can be asked. */
	scrolled: { left: number };
	/** The frame under the wheel that zooms. */
	pointed: RefObject<number | null>;
}

/** One frame stays where one sees it: that under the wheel, else the present one, else, where that is out of view, the middle. */
export function useSteadyZoom({ scroller, content, scale, getTime, scrolled, pointed }: ZoomedTimeline): void {
	const lastScale = useRef(scale);
	useLayoutEffect(() => {
		const before = lastScale.current;
		if (scale === before) {
			return;
		}
		const element = scroller.current!;
		const width = element.clientWidth - content.current!.offsetLeft;
		const seen = getTime() * before - scrolled.left;
		const frame = pointed.current ?? (seen >= 0 && seen <= width ? getTime() : (scrolled.left + width / 2) / before);
		element.scrollLeft = scrolled.left + frame * (scale - before);
		scrolled.left = element.scrollLeft;
		pointed.current = null;
		lastScale.current = scale;
	});
}
