/*
 * Lays out the window that the graph editors share: a searchable list of new blocks, the graph,
 * and a column with the caller's preview, the current problem and the fields of the selected
 * block. The `Graph` object is the shared state: files are shown and collected through it, and the
 * problem line and the fields read it after `useGraph`. Adding, pasting, searching, showing and
 * fitting go through a ref to `GraphView` instead, and do nothing while that isn't mounted. Edits
 * and file moves change blocks from outside, so each is followed by `graph.refresh()`.
 */
import type { GraphBlock, PlainRecord } from "korvale";
import { MousePointerClick } from "lucide-react";
import { Fragment, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { followMoves } from "../../../project/moves/follow.ts";
import { listen } from "../../../tools/listen.ts";
import { onEditedObservable } from "../../../tools/undoredo.ts";
import { Button } from "../../../ui/button.tsx";
import { cn } from "../../../ui/class-names.ts";
import { EmptyState } from "../../../ui/empty-state.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { ResizableHandle, ResizablePanel, ResizablePanelGroup } from "../../../ui/resizable.tsx";
import { SearchField } from "../../../ui/search-field.tsx";
import { filterByText } from "../../../ui/text-match.ts";
import type { AssetFileOptions } from "../../asset-file/asset-file.ts";
import { jsonFile } from "../../asset-file/formats.ts";
import type { Row } from "../../fields/row-kinds.ts";
import { Rows } from "../../fields/rows.tsx";
import { AssetWindow } from "../asset-window.tsx";
import { type CopiedSelection, getClipboardCommands, listenToClipboard } from "../clipboard.ts";
import type { WindowCommand } from "../commands.ts";
import { EditMenu } from "../edit-menu.tsx";
import { getZoomMenu } from "../zoom-menu.ts";
import type { Graph, NewBlock } from "./graph.ts";
import { toKindTitle } from "./titles.ts";
import { useGraph } from "./use-graph.ts";
import { GraphView, type GraphViewHandle } from "./view.tsx";

interface GraphWindowProps<B extends GraphBlock> {
	title: string;
	rootUrl: string | undefined;
	/**
	 * Only what differs between the editors. The format and the ways to show, collect and follow
	 * moves are added by the window.
	 */
	file: Pick<AssetFileOptions<PlainRecord>, "path" | "savedNotice" | "broadcast">;
	graph: Graph<B>;
	/** The fields of a block. */
	getRows(block: B): Row<B, null>[];
	preview: ReactNode;
}

/*
 * The window for graphs: the available blocks on the left, the graph in the middle, and on the right its preview above the fields
 * of the selected block. nme/ has the variant for materials and npe/ the one for effects.
 */
export function GraphWindow<B extends GraphBlock>({ title, rootUrl, file, graph, getRows, preview }: GraphWindowProps<B>) {
	// Empty until `GraphView` is mounted, so each use reads it at the time of the action and asks
	// with `?.`.
	const view = useRef<GraphViewHandle<B>>(null);
	const fileOptions: AssetFileOptions<PlainRecord> = {
		...file,
		format: jsonFile(4),
		// `show` is wrapped and keeps its receiver, whereas `collect` is handed over bare, so the
		// graph has to define it in a way that works without one.
		show: (record) => graph.show(record),
		collect: graph.collect,
		// The moves are applied to the blocks first, so that the refresh already finds them
		// changed.
		followMoves(moves) {
			followMoves(graph.blocks, moves);
			graph.refresh();
		},
	};
	// Fields write into the blocks directly and not through a method of the graph, so each
	// recorded edit is answered with a refresh. What `listen` returns is the cleanup of the
	// effect, and runs when the window closes or gets another graph.
	useEffect(() => listen(onEditedObservable, () => graph.refresh()), [graph]);
	useEffect(() => listenToClipboard(getCopied(graph, view)), [graph]);
	// The same commands go to the window and to the `EditMenu` around the graph, so that the two
	// can't differ.
	const editCommands = getEditCommands(graph, view);
	return (
		<AssetWindow title={title} rootUrl={rootUrl} file={fileOptions} editCommands={editCommands} menus={[getZoomMenu(() => view.current)]}>
			<ResizablePanelGroup orientation="horizontal">
				<ResizablePanel defaultSize="14%" minSize="10%" className="bg-card">
					<BlockList graph={graph} onAdd={(block) => view.current?.add(block)} />
				</ResizablePanel>
				<ResizableHandle />
				<ResizablePanel minSize="30%">
					<EditMenu commands={editCommands}>
						<GraphView ref={view} graph={graph} />
					</EditMenu>
				</ResizablePanel>
				<ResizableHandle />
				<ResizablePanel defaultSize="26%" minSize="18%" className="flex flex-col bg-card">
					<div className="aspect-square max-h-1/2 w-full shrink-0 border-b">{preview}</div>
					<Problem graph={graph} onShow={(block) => view.current?.show(block)} />
					<Inspector graph={graph} getRows={getRows} />
				</ResizablePanel>
			</ResizablePanelGroup>
		</AssetWindow>
	);
}

function BlockList<B extends GraphBlock>({ graph, onAdd }: { graph: Graph<B>; onAdd(block: NewBlock<B>): void }) {
	const [filter, setFilter] = useState("");
	// Each group is filtered by itself and dropped if nothing in it matches, so that no heading
	// stands above an empty list. The titles are also the React keys below, so they have to be
	// unique within a group.
	const found = Object.entries(graph.kind.newBlocks)
		.map(([group, blocks]) => [group, filterByText(blocks, filter, ({ title }) => title)] as const)
		.filter(([, blocks]) => blocks.length > 0);
	return (
		<div className="flex h-full flex-col gap-1 p-2">
			<SearchField label="Search blocks" value={filter} onChange={setFilter} />
			<div
				role="toolbar"
				aria-label="New blocks"
				aria-orientation="vertical"
				className="flex min-h-0 flex-1 flex-col overflow-x-hidden overflow-y-auto"
			>
				{found.length === 0 && <p className="px-2.5 py-4 text-center whitespace-normal text-muted-foreground">No block has such a name.</p>}
				{found.map(([group, blocks]) => (
					<Fragment key={group}>
						<h2 className="px-2.5 pt-2 pb-1 text-xs font-medium text-muted-foreground first:pt-1">{group}</h2>
						{blocks.map((block) => (
							<Button
								key={block.title}
								variant="ghost"
								className="h-auto shrink-0 justify-start py-1 text-left whitespace-normal"
								onClick={() => onAdd(block)}
							>
								{block.title}
							</Button>
						))}
					</Fragment>
				))}
			</div>
		</div>
	);
}

/**
 * A problem with `isDrawn` is a warning about a graph that is still drawn, introduced by the
 * `risk` text of its kind. Any other problem means that the preview couldn't take over the graph
 * and shows its former state.
 */
function Problem<B extends GraphBlock>({ graph, onShow }: { graph: Graph<B>; onShow(block: B): void }) {
	useGraph(graph);
	const { problem } = graph;
	// Not each problem belongs to a block. Without one, the message has no button that leads
	// there.
	const block = problem?.block;
	return (
		problem && (
			<p role="alert" className={cn("whitespace-normal border-b p-2", problem.isDrawn ? "bg-orange/20" : "bg-destructive/20")}>
				{problem.isDrawn ? graph.kind.risk : "The preview keeps its last look"}: {problem.message}.
				{block && (
					<Button variant="link" className="h-auto p-0 pl-1 whitespace-normal" onClick={() => onShow(block)}>
						Show "{block.name}"
					</Button>
				)}
			</p>
		)
	);
}

function Inspector<B extends GraphBlock>({ graph, getRows }: Pick<GraphWindowProps<B>, "graph" | "getRows">) {
	useGraph(graph);
	// `second` only tells whether more than one block is selected: with three, it is set and the
	// title becomes "3 blocks". Fields are shown for exactly one block.
	const [block, second] = graph.selected;
	if (!block || second) {
		return (
			<EmptyState icon={MousePointerClick} title={second ? `${graph.selected.length} blocks` : "Nothing selected"}>
				{second ? "Select one of them to see its values." : "Click a block to see its values."}
			</EmptyState>
		);
	}
	// The key of `Rows` below comes from the block, so selecting another block mounts new fields,
	// and no state of the former ones is carried over.
	const rows: Row<B, null>[] = [{ kind: "section", title: toKindTitle(block.getClassName()), rows: getRows(block) }];
	return (
		<div className="min-h-0 flex-1 overflow-y-auto p-2">
			<Rows key={getObjectKey(block)} rows={rows} object={block} editor={null} />
		</div>
	);
}

/**
 * Copying and removing need only the selection in the graph, but pasting goes through the view.
 * Without a view, `paste` answers `false`. The ref is passed on instead of its content, as it is
 * still empty during the first render.
 */
const getCopied = <B extends GraphBlock>(graph: Graph<B>, view: RefObject<GraphViewHandle<B> | null>): CopiedSelection => ({
	canCopy: () => graph.selected.length > 0,
	copy: () => graph.copySelected(),
	remove: () => graph.removeSelected(),
	paste: (text) => view.current?.paste(text) ?? false,
});

/**
 * The first group acts on the selection, the second on the graph as a whole. Nothing is read from
 * the graph or the view until a command is asked or run.
 */
function getEditCommands<B extends GraphBlock>(graph: Graph<B>, view: RefObject<GraphViewHandle<B> | null>): WindowCommand[][] {
	return [
		[
			...getClipboardCommands(getCopied(graph, view)),
			{
				text: "Remove",
				keys: "Delete",
				isSceneKey: true,
				// Not the same question as `canCopy`, which only wants a selection that isn't
				// empty.
				isEnabled: () => graph.canRemove,
				run: () => graph.removeSelected(),
			},
		],
		[
			{ text: "Select All", keys: "CommandOrControl+A", isSceneKey: true, run: () => graph.select([...graph.blocks]) },
			{ text: "Add Block...", keys: "CommandOrControl+B", run: () => view.current?.search(false) },
			{ text: "Find Block...", keys: "CommandOrControl+F", run: () => view.current?.search(true) },
			{
				text: "Arrange",
				keys: "CommandOrControl+L",
				// The view is looked up again inside the frame callback, so if the window closes
				// in between, nothing is fitted.
				run() {
					graph.arrange();
					// Once the blocks have been drawn at their new positions.
					requestAnimationFrame(() => view.current?.fit());
				},
			},
		],
	];
}
