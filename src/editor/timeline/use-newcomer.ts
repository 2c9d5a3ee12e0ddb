import { type RefObject, useLayoutEffect, useRef } from "react";

/** Scrolls to a row that was just added to a list. A sticky header as high as one row covers the top. */
export function useNewcomer(scroller: RefObject<HTMLElement | null>, rows: readonly unknown[], rowHeight: number): void {
	const before = useRef<readonly unknown[]>(rows.slice());
	useLayoutEffect(() => {
		const last = before.current;
		before.current = rows.slice(); // the list itself changes
		if (rows.length !== last.length + 1) {
			return;
		}
		const element = scroller.current!;
		const top = rows.findIndex((row, index) => row !== last[index]) * rowHeight;
		const lowest = element.clientHeight - 2 * rowHeight;
		element.scrollTop = Math.max(Math.min(element.scrollTop, top), top - lowest);
	});
}
