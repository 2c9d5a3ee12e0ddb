import type { GraphBlock, GraphRisk } from "korvale";
import { describeForm, type Graph } from "./graph.ts";

const getContent = (graph: Graph<GraphBlock>): string => JSON.stringify(graph.blocks.map((block) => block.serialize()));

/**
 * Keeps a preview up to date with a graph: `build` creates it again when the structure has changed, `setValues` runs after each
 * change of a value. During a build, `isLate` tells whether the structure has changed again. What `build` returns is reported as
 * well: the graph may work here, but not everywhere. Returns a function to end it.
 */
export function followGraph<B extends GraphBlock>(
	graph: Graph<B>,
	build: (isLate: () => boolean) => Promise<GraphRisk | null>,
	setValues: () => void,
): () => void {
	const seen = graph as unknown as Graph<GraphBlock>; // only looked at
	let form = "";
	let content = "";
	const showValues = () => {
		const before = content;
		content = getContent(seen);
		if (content !== before) {
			setValues();
		}
	};
	const look = async () => {
		const now = describeForm(seen.blocks);
		if (now === form) {
			showValues(); // or a block was only selected or moved
			return;
		}
		form = now;
		content = getContent(seen);
		const isLate = () => now !== form;
		const told = await build(isLate).catch((error: unknown) => error);
		if (!isLate()) {
			graph.tell(told);
		}
	};
	const changed = graph.onChanged.add(() => void look());
	const value = graph.onValueChanged.add(showValues);
	void look();
	return () => {
		form = "";
		graph.onChanged.remove(changed);
		graph.onValueChanged.remove(value);
	};
}
