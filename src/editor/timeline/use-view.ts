import { useLayoutEffect, useState } from "react";

/** Pixels from one look to the next. */
const step = 200;

/** The part of a timeline that is in view, in pixels of its content, and a little more: so that few scrolls draw anything. */
export function useView(scroller: React.RefObject<HTMLElement | null>): { from: number; to: number } {
	const [view, setView] = useState({ left: 0, width: 0 });
	useLayoutEffect(() => {
		const element = scroller.current!;
		const look = () => {
			const left = Math.floor(element.scrollLeft / step) * step;
			const width = element.clientWidth;
			setView((last) => (last.left === left && last.width === width ? last : { left, width }));
		};
		const sizes = new ResizeObserver(look);
		sizes.observe(element);
		element.addEventListener("scroll", look, { passive: true });
		return () => {
			sizes.disconnect();
			element.removeEventListener("scroll", look);
		};
	}, [scroller]);
	return { from: view.left - 20, to: view.left + view.width + step + 20 };
}
