import "@xyflow/react/dist/base.css";
import {
	Background,
	type Connection,
	type Edge,
	MiniMap,
	type Node,
	ReactFlow,
	type ReactFlowInstance,
	SelectionMode,
} from "@xyflow/react";
import type { GraphBlock } from "korvale";
import { useEffect, useMemo, useRef, useState } from "react";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from "../../../ui/command.tsx";
import type { Place } from "./arrange.ts";
import { type BlockData, BlockNode } from "./block.tsx";
import type { Graph, Wire } from "./graph.ts";
import { toKindTitle } from "./kind-title.ts";

const nodeTypes = { block: BlockNode };

const toKey = (block: GraphBlock) => String(block.id);

/** What a block shows of itself. */
const getLook = (block: GraphBlock) =>
	`${block.name} ${block.comments} ${typeof block.value === "number" ? block.value : block.value.asArray()} ${[...block.connections.keys()]}`;

function makeNodes<B extends GraphBlock>(graph: Graph<B>, last: readonly Node[]): Node[] {
	const known = new Map(last.map((node) => [node.id, node]));
	const selected = new Set(graph.selected);
	return graph.blocks.map((block) => {
		const id = toKey(block);
		const { problem } = graph;
		const data: BlockData = {
			graph: graph as unknown as Graph<GraphBlock>, // it is only looked at there
			block,
			look: getLook(block),
			problem: problem?.block === block ? problem.message : null,
		};
		const node = known.get(id);
		const old = node?.data as BlockData | undefined;
		const place = graph.getPlace(block);
		const isSame =
			old?.block === block &&
			old.look === data.look &&
			old.problem === data.problem &&
			node?.selected === selected.has(block) &&
			node.position.x === place.x &&
			node.position.y === place.y;
		// Only what has changed is drawn anew.
		return isSame ? node! : { ...node, id, type: "block", position: place, data, selected: selected.has(block) };
	});
}

interface Search extends Place {
	query: string;
}

/** The blocks and their wires, to move, connect and select. Typing over it adds a block under the pointer. */
export function GraphView<B extends GraphBlock>({ graph }: { graph: Graph<B> }) {
	const [nodes, setNodes] = useState<Node[]>(() => makeNodes(graph, []));
	const [search, setSearch] = useState<Search | null>(null);
	const flow = useRef<ReactFlowInstance | null>(null);
	const pointer = useRef({ x: 0, y: 0 });
	const surface = useRef<HTMLDivElement>(null);
	useEffect(() => {
		const observer = graph.onChanged.add(() => setNodes((last) => makeNodes(graph, last)));
		return () => void graph.onChanged.remove(observer);
	}, [graph]);

	const find = (id: string | null) => graph.blocks.find((block) => toKey(block) === id);
	const toWire = ({ source, sourceHandle, target, targetHandle }: Connection | Edge): Wire<B> | null => {
		const [from, to] = [find(source), find(target)];
		return from && to && sourceHandle && targetHandle ? { from, output: sourceHandle, to, input: targetHandle } : null;
	};
	// biome-ignore lint/correctness/useExhaustiveDependencies: the wires belong to the nodes, which are new whenever one has changed
	const edges = useMemo(
		() =>
			graph.getWires().map(
				({ from, output, to, input }): Edge => ({
					id: `${to.id} ${input}`,
					source: toKey(from),
					sourceHandle: output,
					target: toKey(to),
					targetHandle: input,
				}),
			),
		[graph, nodes],
	);

	useEffect(() => {
		const type = (event: KeyboardEvent) => {
			const isLetter = /^[a-z]$/i.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey;
			if (isLetter && surface.current?.matches(":hover") && !isDomTextInputFocused()) {
				event.preventDefault();
				setSearch({ ...pointer.current, query: event.key });
			}
		};
		window.addEventListener("keydown", type);
		return () => window.removeEventListener("keydown", type);
	}, []);

	return (
		<div
			ref={surface}
			className="relative size-full"
			onPointerMove={({ clientX, clientY }) => {
				pointer.current = { x: clientX, y: clientY };
			}}
		>
			<ReactFlow
				nodes={nodes}
				edges={edges}
				nodeTypes={nodeTypes}
				onInit={(instance) => {
					flow.current = instance;
				}}
				onNodesChange={(changes) => setNodes((last) => changes.applyTo(last))}
				onNodeDragStop={(_, __, moved) => {
					const places = moved.map(({ id, position }) => [find(id)!, position] as const); // they were just dragged
					if (places.some(([block, { x, y }]) => graph.getPlace(block).x !== x || graph.getPlace(block).y !== y)) {
						graph.move(new Map(places));
					}
				}}
				onSelectionChange={({ nodes }) => graph.select(nodes.flatMap(({ id }) => find(id) ?? []))}
				onConnect={(connection) => {
					const wire = toWire(connection);
					if (wire) {
						graph.connect(wire);
					}
				}}
				onEdgesDelete={(removed) => graph.disconnect(removed.flatMap((edge) => toWire(edge) ?? []))}
				isValidConnection={(connection) => {
					const wire = toWire(connection as Connection);
					return wire !== null && graph.findRefusal(wire) === null;
				}}
				// Blocks are removed by the window's own command.
				onBeforeDelete={async ({ edges }) => ({ nodes: [], edges })}
				selectionOnDrag
				selectionMode={SelectionMode.Partial}
				panOnDrag={[1, 2]}
				panOnScroll={false}
				defaultEdgeOptions={{ style: { stroke: "var(--muted-foreground)", strokeWidth: 2 } }}
				minZoom={0.1}
				fitView
				onlyRenderVisibleElements
				proOptions={{ hideAttribution: true }}
			>
				<Background />
				<MiniMap pannable zoomable className="bg-card!" nodeColor="var(--muted-foreground)" />
			</ReactFlow>
			{search && (
				<BlockSearch
					graph={graph}
					search={search}
					onClose={() => setSearch(null)}
					toPlace={(point) => flow.current?.screenToFlowPosition(point) ?? point}
				/>
			)}
		</div>
	);
}

interface SearchProps<B extends GraphBlock> {
	graph: Graph<B>;
	search: Search;
	onClose(): void;
	toPlace(point: Place): Place;
}

function BlockSearch<B extends GraphBlock>({ graph, search: { x, y, query }, onClose, toPlace }: SearchProps<B>) {
	const box = useRef<HTMLDivElement>(null);
	useEffect(() => {
		// As if the letter had been typed here.
		const input = box.current!.querySelector("input")!;
		input.focus();
		document.execCommand("insertText", false, query);
		const close = (event: PointerEvent) => !box.current?.contains(event.target as Element) && onClose();
		window.addEventListener("pointerdown", close, true);
		return () => window.removeEventListener("pointerdown", close, true);
	}, [query, onClose]);
	return (
		<div
			ref={box}
			className="fixed z-50 w-64 rounded-md border bg-popover shadow-layer"
			style={{ left: Math.min(x, window.innerWidth - 270), top: Math.min(y, window.innerHeight - 300) }}
			onKeyDown={(event) => event.key === "Escape" && onClose()}
		>
			<Command>
				<CommandInput placeholder="Add a block..." />
				<CommandList className="h-60">
					<CommandEmpty>No such block.</CommandEmpty>
					<CommandGroup heading="Blocks">
						{graph.kind.blockNames.map((name) => (
							<CommandItem
								key={name}
								value={toKindTitle(name)}
								onSelect={() => {
									graph.add(name, toPlace({ x, y }));
									onClose();
								}}
							>
								{toKindTitle(name)}
							</CommandItem>
						))}
					</CommandGroup>
				</CommandList>
			</Command>
		</div>
	);
}
