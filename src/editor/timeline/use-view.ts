import { useLayoutEffect, useState } from "react";

/** The scroll distance in pixels after which the visible part is updated. */
const step = 200;

/** The visible part of a timeline with a margin, in pixels of its content, so that most scrolling needs no redraw. */
export function useView(scroller: React.RefObject<HTMLElement | null>): { from: number; to: number } {
	const [view, setView] = useState({ from: -20, to: step + 20 });
	useLayoutEffect(() => {
		const element = scroller.current!;
		const look = () => {
			const from = Math.floor(element.scrollLeft / step) * step - 20;
			const to = from + element.clientWidth + step + 40;
			setView((last) => (last.from === from && last.to === to ? last : { from, to }));
		};
		const sizes = new ResizeObserver(look);
		sizes.observe(element);
		element.addEventListener("scroll", look, { passive: true });
		return () => {
			sizes.disconnect();
			element.removeEventListener("scroll", look);
		};
	}, [scroller]);
	return view;
}
