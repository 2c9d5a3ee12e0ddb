import { useNodesInitialized, useViewportStore } from "@xyflow/react";
import { type RefObject, useLayoutEffect, useRef } from "react";

/** When zoomed out, texts are unreadable and plugs too small to hit, and painting them takes most of the time of a drag. */
const minZoom = 0.25;

/** Tells all blocks by a single attribute whether the view is zoomed out. */
export function Distance({ surface }: { surface: RefObject<HTMLElement | null> }) {
	const isZoomedOut = useViewportStore(({ transform }) => transform[2] < minZoom);
	const areMeasured = useNodesInitialized();
	// A graph that opens is fitted into the view once its blocks are measured. Only then is it known whether texts are needed.
	const isFitted = useRef(false);
	isFitted.current ||= areMeasured;
	const isFar = isZoomedOut || !isFitted.current;
	useLayoutEffect(() => void surface.current?.toggleAttribute("data-far", isFar), [surface, isFar]);
	return null;
}
