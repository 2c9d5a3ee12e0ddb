import { useEffect } from "react";
import { listen } from "../../../tools/listen.ts";
import { onTriedAnimationsChanged } from "../../../tools/scene/tried-animations.ts";
import { useRedraw } from "../../../ui/use-redraw.ts";

/** For buttons that say whether something plays: a save ends it, too. */
export function useTriedMovements(): () => void {
	const redraw = useRedraw();
	useEffect(() => listen(onTriedAnimationsChanged, redraw), [redraw]);
	return redraw;
}
