import { type RefObject, useLayoutEffect, useState } from "react";

interface Cells {
	/** The width of a column in pixels, without the gap. */
	size: number;
	gap: number;
	/** The padding on both sides. */
	margin?: number;
}

/** How many columns fit into an element. While it is hidden by another tab, the last value is kept. */
export function useColumns(area: RefObject<HTMLElement | null>, { size, gap, margin = 0 }: Cells): { columns: number; isShown: boolean } {
	const [layout, setLayout] = useState({ columns: 1, isShown: false });
	useLayoutEffect(() => {
		const element = area.current!;
		const measure = (width: number) => {
			const columns = Math.max(1, Math.floor((width - 2 * margin + gap) / (size + gap)));
			setLayout((previous) => (width > 0 ? { columns, isShown: true } : { ...previous, isShown: false }));
		};
		// The observer answers so late that one frame would be drawn with a single column.
		const { paddingLeft, paddingRight } = getComputedStyle(element);
		measure(element.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight));
		const observer = new ResizeObserver(([entry]) => measure(entry!.contentRect.width));
		observer.observe(element);
		return () => observer.disconnect();
	}, [area, size, gap, margin]);
	return layout;
}
