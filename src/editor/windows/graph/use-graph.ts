import type { GraphBlock } from "korvale";
import { useEffect } from "react";
import { listen } from "../../../tools/listen.ts";
import { useRedraw } from "../../../ui/use-redraw.ts";
import type { Graph } from "./graph.ts";

/** Draws the component anew whenever the graph or its selection has changed. */
export function useGraph<B extends GraphBlock>(graph: Graph<B>): void {
	const redraw = useRedraw();
	useEffect(() => listen(graph.onChanged, redraw), [graph, redraw]);
}
