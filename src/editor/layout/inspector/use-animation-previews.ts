import { useEffect } from "react";
import { listen } from "../../../tools/listen.ts";
import { onPreviewsChanged } from "../../../tools/scene/animation-preview.ts";
import { useRedraw } from "../../../ui/use-redraw.ts";

/** For buttons that show whether something is playing, since saves end it, too. */
export function useAnimationPreviews(): () => void {
	const redraw = useRedraw();
	useEffect(() => listen(onPreviewsChanged, redraw), [redraw]);
	return redraw;
}
