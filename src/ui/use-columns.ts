import { type RefObject, useLayoutEffect, useState } from "react";

interface Cells {
	/** Width of one, in pixels, without the gap to the next. */
	size: number;
	gap: number;
	/** On either side of them all. */
	margin?: number;
}

/** How many cells stand side by side in an element. Behind another tab it isn't shown, and keeps what it had. */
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
