/*
 * Computes the size of a graph's blocks and a layout for them: each block becomes a dagre node,
 * each connection an edge from the block that gives to the one that takes, and the result is read
 * back per block.
 */
import { graphlib, layout } from "@dagrejs/dagre";
import type { GraphBlock } from "korvale";

export interface BlockPosition {
	x: number;
	y: number;
}

/** Pixels at full size. */
export const blockWidth = 170;
const headHeight = 28;
export const plugHeight = 20;

/**
 * The side with more plugs decides: two inputs and one output make 28 + 10 + 2 * 20 = 78. Without
 * plugs, one row remains.
 */
export const getBlockHeight = ({ kind }: GraphBlock): number =>
	headHeight + 10 + Math.max(1, kind.inputs.length, kind.outputs.length) * plugHeight;

/** From left to right as the values go, without one block on another. */
export function arrange<B extends GraphBlock>(blocks: readonly B[]): Map<B, BlockPosition> {
	const graph = new graphlib.Graph();
	graph.setGraph({ rankdir: "LR", ranksep: 70, nodesep: 25 });
	graph.setDefaultEdgeLabel(() => ({}));
	const names = new Map<GraphBlock, string>(blocks.map((block, index) => [block, String(index)]));
	for (const [block, name] of names) {
		graph.setNode(name, { width: blockWidth, height: getBlockHeight(block) });
	}
	for (const block of blocks) {
		for (const { block: from } of block.connections.values()) {
			graph.setEdge(names.get(from)!, names.get(block)!); // both are in the graph
		}
	}
	layout(graph);
	return new Map(
		blocks.map((block) => {
			const { x, y, width, height } = graph.node(names.get(block)!); // named above
			// Dagre gives centres, while positions here are top left corners: a centre at x 85
			// becomes 85 - 170 / 2 = 0.
			return [block, { x: Math.round(x - width / 2), y: Math.round(y - height / 2) }];
		}),
	);
}
