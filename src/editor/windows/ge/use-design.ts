import { useEffect } from "react";
import { listen } from "../../../tools/listen.ts";
import { useRedraw } from "../../../ui/use-redraw.ts";
import type { Design } from "./design.ts";

/** Draws the component anew whenever something else is selected, and after every edit. */
export function useDesign(design: Design): void {
	const redraw = useRedraw();
	useEffect(() => listen(design.onChanged, redraw), [design, redraw]);
}
