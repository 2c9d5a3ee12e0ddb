import type { GraphBlock, GraphRisk } from "korvale";
import type { Graph } from "./graph.ts";

/** What decides about the form of a graph: everything but its values. */
const getForm = (graph: Graph<GraphBlock>): string =>
	JSON.stringify(
		graph.blocks.map((block) => {
			const { value: _value, name: _name, comments: _comments, ...record } = block.serialize();
			return record;
		}),
	);

/**
 * Keeps a preview up with a graph: `build` makes it anew when its form has changed, `setValues` runs at each change of a value.
 * While it builds, `isLate` says whether the graph has changed again. What it returns is told as well: it may be drawn here,
 * but not everywhere. The result ends it.
 */
export function followGraph<B extends GraphBlock>(
	graph: Graph<B>,
	build: (isLate: () => boolean) => Promise<GraphRisk | null>,
	setValues: () => void,
): () => void {
	let form = "";
	const look = async () => {
		const now = getForm(graph as unknown as Graph<GraphBlock>); // only looked at
		if (now === form) {
			setValues();
			return;
		}
		form = now;
		const isLate = () => now !== form;
		const told = await build(isLate).catch((error: unknown) => error);
		if (!isLate()) {
			graph.tell(told);
		}
	};
	const changed = graph.onChanged.add(() => void look());
	const value = graph.onValueChanged.add(setValues);
	void look();
	return () => {
		form = "";
		graph.onChanged.remove(changed);
		graph.onValueChanged.remove(value);
	};
}
