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
		const observer = new ResizeObserver(([entry]) => {
			const { width } = entry!.contentRect;
			const columns = Math.max(1, Math.floor((width - 2 * margin + gap) / (size + gap)));
			setLayout((previous) => (width > 0 ? { columns, isShown: true } : { ...previous, isShown: false }));
		});
		observer.observe(area.current!);
		return () => observer.disconnect();
	}, [area, size, gap, margin]);
	return layout;
}
