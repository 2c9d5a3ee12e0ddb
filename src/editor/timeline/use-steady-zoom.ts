import { type RefObject, useLayoutEffect, useRef } from "react";

interface ZoomedTimeline {
	scroller: RefObject<HTMLElement | null>;
	/** An element at frame 0, inside the scrolled content. */
	content: RefObject<HTMLElement | null>;
	/** Pixels per frame. */
	scale: number;
	getTime(): number;
	/** The last known scroll position. A timeline that gets narrower is scrolled back before it can be read. */
	scrolled: { left: number };
	/** The frame under the pointer while the wheel zooms. */
	pointed: RefObject<number | null>;
}

/**
 * When the zoom changes, one frame keeps its position on the screen: the one under the pointer, or the current one, or, if that
 * is out of view, the one in the middle.
 */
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
