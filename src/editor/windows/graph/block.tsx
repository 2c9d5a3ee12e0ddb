/*
 * Draws one block of the graph: a head with its name and its value or note, and below it the
 * inputs on the left and the outputs on the right. While a wire is dragged, each plug asks the
 * graph whether that wire could end there, and fades if not. Width and height come from the same
 * functions and constants as the layout, so a block fills just the area that was reckoned with.
 */
import { Handle, type NodeProps, Position, useConnection } from "@xyflow/react";
import type { GraphBlock } from "korvale";
import { memo } from "react";
import { cn } from "../../../ui/class-names.ts";
import { blockWidth, getBlockHeight, plugHeight } from "./arrange.ts";
import type { Graph } from "./graph.ts";

export interface BlockData extends Record<string, unknown> {
	graph: Graph<GraphBlock>;
	block: GraphBlock;
	/** What it was told to do or to show. */
	note: string;
	/** Changes whenever the block must be redrawn, since blocks don't notify of changes. */
	content: string;
	problem: Graph<GraphBlock>["problem"];
}

/**
 * A changed block alone causes no redraw, since memo compares props by identity and blocks are
 * changed in place; a new data object does.
 */
export const BlockNode = memo(({ data, selected }: NodeProps) => {
	const { graph, block, note, problem } = data as BlockData; // as the view makes them
	// Only the plug where the drag began, without the pointer's position, so that a block needn't
	// be drawn again for each move of the pointer.
	const held = useConnection(({ inProgress, fromHandle }) => (inProgress ? fromHandle : null));
	const { inputs, outputs } = block.kind;
	/** Whether the wire being dragged can be connected here. */
	const takes = (name: string, isInput: boolean) => {
		const other = held && graph.blocks.find(({ id }) => String(id) === held.nodeId);
		// A held output is a "source" and needs an input: over another output, true !== false, so
		// the plug fades. With nothing held, the answer is true and no plug fades.
		if (!other || !held.id || (held.type === "source") !== isInput) {
			return !held;
		}
		// A wire runs from output to input, whichever end was grabbed. Pulled from an input, it
		// has the held block as its receiver.
		const wire = isInput
			? { from: other, output: held.id, to: block, input: name }
			: { from: block, output: name, to: other, input: held.id };
		// This also refuses circles and what the kind of graph forbids, so a plug of a matching
		// type may fade, too.
		return graph.findRefusal(wire) === null;
	};
	// The first row starts at 33, below the head of 28 and half of the 10 that getBlockHeight()
	// adds; the third starts at 33 + 2 * 20 = 73.
	const plug = (name: string, index: number, isInput: boolean) => (
		<div
			key={name}
			className={cn(
				"absolute flex items-center text-xs transition-opacity",
				isInput ? "left-0 pl-2.5" : "right-0 pr-2.5",
				!takes(name, isInput) && "opacity-25",
			)}
			style={{ top: 33 + index * plugHeight, height: plugHeight }}
			title={isInput ? block.kind.hints?.[name] : undefined}
		>
			<Handle
				id={name}
				type={isInput ? "target" : "source"}
				position={isInput ? Position.Left : Position.Right}
				className={cn(
					"size-2.5! border-background! in-data-far:invisible",
					isInput && !block.connections.has(name) ? "bg-muted-foreground!" : "bg-ring!",
				)}
			/>
			<span className="in-data-far:hidden">{name}</span>
		</div>
	);
	return (
		<div
			className={cn(
				"relative rounded-md border bg-card text-card-foreground shadow-sm in-data-far:rounded-none in-data-far:shadow-none",
				selected && "ring-2 ring-ring",
				problem && (problem.isDrawn ? "border-orange bg-orange/30" : "border-destructive bg-destructive/40"),
			)}
			style={{ width: blockWidth, height: getBlockHeight(block) }}
			title={problem?.message ?? (block.comments || undefined)}
		>
			<div
				className={cn(
					"flex h-7 items-center gap-2 truncate rounded-t-md px-2 font-medium in-data-far:rounded-none",
					block.isInput ? "bg-primary/50" : "bg-secondary",
				)}
			>
				<span className="truncate in-data-far:hidden">{block.name}</span>
				{block.hasValue ? (
					<Value block={block} />
				) : (
					note !== block.name && <span className="ml-auto truncate text-xs text-muted-foreground in-data-far:hidden">{note}</span>
				)}
			</div>
			{inputs.map((name, index) => plug(name, index, true))}
			{outputs.map((name, index) => plug(name, index, false))}
		</div>
	);
});

/** In short. */
function Value({ block: { value } }: { block: GraphBlock }) {
	const numbers = typeof value === "number" ? [value] : value.asArray();
	if (typeof value === "object" && "r" in value) {
		// Shares of 1 become shares of 255, so 0.5 turns into 127.5, which CSS accepts. A fourth
		// number, if there is one, is left out.
		const [r, g, b] = numbers.map((share) => share * 255);
		return <span className="ml-auto size-3.5 shrink-0 rounded-sm border" style={{ background: `rgb(${r} ${g} ${b})` }} />;
	}
	// There is no room for a matrix.
	return numbers.length <= 4 ? (
		<span className="ml-auto shrink-0 text-xs tabular-nums in-data-far:hidden">
			{numbers.map((number) => Number(number.toFixed(3))).join(", ")}
		</span>
	) : null;
}
