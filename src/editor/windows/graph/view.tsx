import "@xyflow/react/dist/base.css";
import {
	Background,
	type Connection,
	type Edge,
	MiniMap,
	type Node,
	ReactFlow,
	type ReactFlowInstance,
	type ReactFlowProps,
	SelectionMode,
	useViewportStore,
} from "@xyflow/react";
import type { GraphBlock } from "korvale";
import {
	type CSSProperties,
	type Dispatch,
	type Ref,
	type RefObject,
	type SetStateAction,
	useCallback,
	useEffect,
	useImperativeHandle,
	useLayoutEffect,
	useMemo,
	useRef,
	useState,
} from "react";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { listen } from "../../../tools/listen.ts";
import type { Zoomed } from "../zoom-menu.ts";
import { type BlockPosition, blockWidth, getBlockHeight } from "./arrange.ts";
import { type BlockData, BlockNode } from "./block.tsx";
import { BlockSearch } from "./block-search.tsx";
import { type Area, type Graph, getWireKey, type LooseEnd, type NewBlock, type Wire } from "./graph.ts";
import { toKindTitle } from "./titles.ts";

const toKey = (block: GraphBlock) => String(block.id);

/** What a block shows of itself. */
const describeContent = (block: GraphBlock, note: string) =>
	`${block.name} ${note} ${block.comments} ${typeof block.value === "number" ? block.value : block.value.asArray()} ${[...block.connections.keys()]}`;

// Only what has changed gets new objects, so that React Flow redraws nothing else.

function makeNodes<B extends GraphBlock>(graph: Graph<B>, last: readonly Node[]): Node[] {
	const known = new Map(last.map((node) => [node.id, node]));
	const selected = new Set(graph.selected);
	return graph.blocks.map((block) => {
		const id = toKey(block);
		const { problem } = graph;
		const note = graph.kind.describe(block);
		const data: BlockData = {
			graph: graph as unknown as Graph<GraphBlock>, // it is only looked at there
			block,
			note,
			content: describeContent(block, note),
			problem: problem?.block === block ? problem : null,
		};
		const node = known.get(id);
		const old = node?.data as BlockData | undefined;
		const position = graph.getPosition(block);
		const isSame =
			old?.block === block &&
			old.content === data.content &&
			old.problem === data.problem &&
			node?.selected === selected.has(block) &&
			node.position.x === position.x &&
			node.position.y === position.y;
		// Blocks of an unknown size are drawn twice: hidden, to be measured, and again.
		const measured = node?.measured ?? { width: blockWidth, height: getBlockHeight(block) };
		return isSame ? node! : { ...node, id, type: "block", position, data, measured, selected: selected.has(block) };
	});
}

function makeEdges<B extends GraphBlock>(graph: Graph<B>, last: Edge[]): Edge[] {
	const known = new Map(last.map((edge) => [edge.id, edge]));
	const selected = new Set(graph.selectedWires);
	const edges = graph.getWires().map((wire): Edge => {
		const id = getWireKey(wire);
		const source = toKey(wire.from);
		const old = known.get(id);
		const isSame = old?.source === source && old.sourceHandle === wire.output && old.selected === selected.has(id);
		return isSame
			? old
			: { id, source, sourceHandle: wire.output, target: toKey(wire.to), targetHandle: wire.input, selected: selected.has(id) };
	});
	return edges.length === last.length && edges.every((edge, index) => edge === last[index]) ? last : edges;
}

/** A few blocks needn't fill the view. */
const fitViewOptions = { maxZoom: 1 };

const miniMapSize = { width: 120, height: 90 };

/** Props that never change while a graph is shown. With new objects in each render, React Flow would check all blocks again. */
const settings: ReactFlowProps = {
	nodeTypes: { block: BlockNode },
	// The window's own command removes blocks and wires.
	deleteKeyCode: null,
	selectionOnDrag: true,
	// A click with one of them adds to the selection.
	selectionKeyCode: null,
	multiSelectionKeyCode: ["Shift", "Control", "Meta"],
	selectionMode: SelectionMode.Partial,
	panOnDrag: [1, 2],
	panOnScroll: false,
	// A block that moves is an edit, and many only click it to see its values.
	nodeDragThreshold: 5,
	minZoom: 0.1,
	fitView: true,
	fitViewOptions,
	onlyRenderVisibleElements: true,
	// The wires of a selected block would lie above other blocks, and take their clicks.
	elevateEdgesOnSelect: false,
	proOptions: { hideAttribution: true },
	style: {
		"--xy-edge-stroke": "var(--muted-foreground)",
		"--xy-edge-stroke-width": 2,
		"--xy-edge-stroke-selected": "var(--ring)",
	} as CSSProperties,
};

/** Passes the user's gestures to the graph. `drop`: a wire has ended on empty space. */
function followGestures<B extends GraphBlock>(
	graph: Graph<B>,
	setNodes: Dispatch<SetStateAction<Node[]>>,
	drop: (end: LooseEnd<B>, position: BlockPosition) => void,
): ReactFlowProps {
	const find = (id: string | null) => graph.blocks.find((block) => toKey(block) === id);
	const toWire = ({ source, sourceHandle, target, targetHandle }: Connection | Edge): Wire<B> | null => {
		const [from, to] = [find(source), find(target)];
		return from && to && sourceHandle && targetHandle ? { from, output: sourceHandle, to, input: targetHandle } : null;
	};
	/** The positions of blocks while the user drags them, or holds an arrow key. */
	const moved = new Map<B, BlockPosition>();
	const savePositions = () => {
		const changed = [...moved].filter(([block, { x, y }]) => graph.getPosition(block).x !== x || graph.getPosition(block).y !== y);
		moved.clear();
		if (changed.length > 0) {
			graph.move(new Map(changed));
		}
	};
	const choose = <K,>(chosen: readonly K[], changes: readonly { key: K; isChosen: boolean }[]) => {
		const keys = new Set(chosen);
		for (const { key, isChosen } of changes) {
			isChosen ? keys.add(key) : keys.delete(key);
		}
		return [...keys];
	};
	return {
		onNodesChange(changes) {
			setNodes((last) => changes.applyTo(last));
			for (const { id, position } of changes.getByType("position")) {
				const block = find(id);
				if (block && position) {
					moved.set(block, position);
				}
			}
			const chosen = changes.getByType("select").flatMap(({ id, selected }) => {
				const block = find(id);
				return block ? [{ key: block, isChosen: selected }] : [];
			});
			graph.select(choose(graph.selected, chosen), graph.selectedWires);
		},
		onEdgesChange(changes) {
			const chosen = changes.getByType("select").map(({ id, selected }) => ({ key: id, isChosen: selected }));
			graph.select(graph.selected, choose(graph.selectedWires, chosen));
		},
		// Of several selected blocks, a click chooses this one. A drag moves them all, and ends without a click.
		onNodeClick({ ctrlKey, metaKey, shiftKey }, { id }) {
			const block = find(id);
			if (block && !ctrlKey && !metaKey && !shiftKey) {
				graph.select([block]);
			}
		},
		// The rectangle selects the wires, too. They would be removed with the blocks, also those of blocks that are no longer selected.
		onSelectionEnd: () => graph.select(graph.selected),
		onNodeContextMenu(_, { id }) {
			const block = find(id);
			if (block && !graph.selected.includes(block)) {
				graph.select([block]);
			}
		},
		onEdgeContextMenu(_, { id }) {
			if (!graph.selectedWires.includes(id)) {
				graph.select([], [id]);
			}
		},
		onNodeDragStop: savePositions,
		onSelectionDragStop: savePositions,
		onKeyUp: savePositions,
		onConnect(connection) {
			const wire = toWire(connection);
			if (wire) {
				graph.connect(wire);
			}
		},
		onConnectEnd(event, { fromHandle }) {
			const block = find(fromHandle?.nodeId ?? null);
			const isOverNothing = (event.target as Element).classList.contains("react-flow__pane");
			if (block && fromHandle?.id && isOverNothing && "clientX" in event) {
				drop({ block, plug: fromHandle.id, isInput: fromHandle.type === "target" }, { x: event.clientX, y: event.clientY });
			}
		},
		isValidConnection(connection) {
			const wire = toWire(connection as Connection);
			return wire !== null && graph.findRefusal(wire) === null;
		},
	};
}

/** When zoomed out, texts are unreadable and plugs too small to hit, and painting them takes most of the time of a drag. */
const minZoom = 0.25;

/** Tells all blocks by a single attribute whether the view is zoomed out. */
function Distance({ surface }: { surface: RefObject<HTMLElement | null> }) {
	const isFar = useViewportStore(({ transform }) => transform[2] < minZoom);
	useLayoutEffect(() => void surface.current?.toggleAttribute("data-far", isFar), [surface, isFar]);
	return null;
}

const isIn = ({ from, to }: Area, { x, y }: BlockPosition) => x >= from.x && y >= from.y && x < to.x && y < to.y;

/** What the window's commands need from the view. */
export interface GraphViewHandle<B extends GraphBlock> extends Zoomed {
	/** Where the user looks. */
	add(block: NewBlock<B>): void;
	/** Likewise, copied blocks. False when the text holds none. */
	paste(text: string): boolean;
	/** Selects it and brings it into view. */
	show(block: B): void;
	/** Lets the user search by name, among the existing blocks or among the kinds for a new one. */
	search(isFinding: boolean): void;
}

interface Search<B> extends BlockPosition {
	query: string;
	/** Looks for one that is there, instead of adding one. */
	isFinding: boolean;
	/** The new block is to be connected to it. */
	end: LooseEnd<B> | null;
}

/** The blocks and their wires, to move, connect and select. Typing over the view adds a block under the pointer. */
export function GraphView<B extends GraphBlock>({ graph, ref }: { graph: Graph<B>; ref?: Ref<GraphViewHandle<B>> }) {
	const [nodes, setNodes] = useState<Node[]>(() => makeNodes(graph, []));
	const [edges, setEdges] = useState<Edge[]>(() => makeEdges(graph, []));
	const [search, setSearch] = useState<Search<B> | null>(null);
	const [flow, setFlow] = useState<ReactFlowInstance | null>(null);
	// React Flow fits the blocks into the view by effects. When a layout effect has mounted it, they run before the first frame.
	const [isMounted, setMounted] = useState(false);
	useLayoutEffect(() => setMounted(true), []);
	const pointer = useRef({ x: 0, y: 0 });
	const surface = useRef<HTMLDivElement>(null);
	useEffect(() => {
		return listen(graph.onChanged, () => {
			setNodes((last) => makeNodes(graph, last));
			setEdges((last) => makeEdges(graph, last));
		});
	}, [graph]);
	const gestures = useMemo(
		() => followGestures(graph, setNodes, (end, position) => setSearch({ ...position, query: "", isFinding: false, end })),
		[graph],
	);
	const closeSearch = useCallback(() => setSearch(null), []);
	/** React Flow hides the browser's own event, since a drag with the right button moves the view. */
	const openMenu = useCallback(({ clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">) => {
		surface.current?.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true, clientX, clientY }));
	}, []);

	const showBlock = useCallback(
		(block: B) => {
			const { x, y } = graph.getPosition(block);
			graph.select([block]);
			void flow?.setCenter(x + blockWidth / 2, y + getBlockHeight(block) / 2, { zoom: Math.max(flow.getZoom(), 0.8) });
		},
		[flow, graph],
	);

	const getArea = useCallback(() => {
		const { left, top, right, bottom } = surface.current!.getBoundingClientRect(); // commands run while it is there
		return { from: flow!.screenToFlowPosition({ x: left, y: top }), to: flow!.screenToFlowPosition({ x: right, y: bottom }) };
	}, [flow]);

	useImperativeHandle(
		ref,
		() => ({
			show: showBlock,
			zoomBy: (factor) => flow?.zoomTo(flow.getZoom() * factor),
			showActualSize: () => flow?.zoomTo(1),
			fit: () => flow?.fitView(fitViewOptions),
			add(block) {
				const area = getArea();
				const room = graph.findRoom(area, getBlockHeight(block.make()));
				graph.add(block, room ?? graph.findPositionBelow(graph.blocks));
				const [added] = graph.selected as [B]; // or the one that was there
				if (!room || !isIn(area, graph.getPosition(added))) {
					showBlock(added);
				}
			},
			paste(text) {
				const area = getArea();
				const isPasted = graph.paste(text, area);
				if (isPasted && !graph.selected.every((block) => isIn(area, graph.getPosition(block)))) {
					// Once the blocks have been drawn.
					requestAnimationFrame(
						() => void flow?.fitView({ ...fitViewOptions, nodes: graph.selected.map((block) => ({ id: toKey(block) })) }),
					);
				}
				return isPasted;
			},
			search(isFinding) {
				const { left, top, width } = surface.current!.getBoundingClientRect(); // commands run while it is there
				setSearch({ x: left + width / 2 - 128, y: top + 40, query: "", isFinding, end: null });
			},
		}),
		[flow, graph, showBlock, getArea],
	);

	useEffect(() => {
		const type = (event: KeyboardEvent) => {
			const isLetter = /^[a-z]$/i.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey;
			if (isLetter && surface.current?.matches(":hover") && !isDomTextInputFocused()) {
				event.preventDefault();
				setSearch({ ...pointer.current, query: event.key, isFinding: false, end: null });
			}
		};
		window.addEventListener("keydown", type);
		return () => window.removeEventListener("keydown", type);
	}, []);

	const listFound = ({ isFinding, end, x, y }: Search<B>) =>
		isFinding
			? graph.blocks.map((block) => {
					const kind = toKindTitle(block.getClassName());
					return { key: toKey(block), text: block.name, kind, keywords: [block.name, kind], choose: () => showBlock(block) };
				})
			: graph.listNewBlocks(end).map(({ group, block }) => ({
					key: block.title,
					text: block.title,
					kind: group,
					keywords: [block.title],
					choose() {
						const position = flow?.screenToFlowPosition({ x, y }) ?? { x, y };
						// What it gives comes out at its right side.
						graph.add(block, end?.isInput ? { ...position, x: position.x - blockWidth } : position, end);
					},
				}));
	return (
		<div
			ref={surface}
			// The frame of a selection lies below its blocks, so that they can be clicked.
			className="relative size-full data-far:[&_path[stroke-opacity]]:hidden [&_.react-flow\_\_nodesselection]:z-1!"
			onPointerMove={({ clientX, clientY }) => {
				pointer.current = { x: clientX, y: clientY };
			}}
		>
			{isMounted && (
				<ReactFlow {...settings} {...gestures} nodes={nodes} edges={edges} onInit={setFlow} onPaneContextMenu={openMenu}>
					<Distance surface={surface} />
					<Background />
					<MiniMap pannable zoomable className="bg-card!" nodeColor="var(--muted-foreground)" style={miniMapSize} />
				</ReactFlow>
			)}
			{search && (
				<BlockSearch
					placeholder={search.isFinding ? "Find a block..." : "Add a block..."}
					blocks={listFound(search)}
					at={search}
					query={search.query}
					onClose={closeSearch}
				/>
			)}
		</div>
	);
}
