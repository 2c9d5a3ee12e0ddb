import { useEffect } from "react";
import { onTriedAnimationsChanged } from "../../../tools/scene/tried-animations.ts";
import { useRedraw } from "../../../ui/use-redraw.ts";

/** For buttons that say whether something plays: a save ends it, too. */
export function useTriedMovements(): () => void {
	const redraw = useRedraw();
	useEffect(() => {
		const observer = onTriedAnimationsChanged.add(redraw);
		return () => void onTriedAnimationsChanged.remove(observer);
	}, [redraw]);
	return redraw;
}
