import type { GraphBlock, PlainRecord } from "korvale";
import { MousePointerClick } from "lucide-react";
import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { followMoves } from "../../../project/moves/follow.ts";
import { onEditedObservable } from "../../../tools/undoredo.ts";
import { Button } from "../../../ui/button.tsx";
import { EmptyState } from "../../../ui/empty-state.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { ResizableHandle, ResizablePanel, ResizablePanelGroup } from "../../../ui/resizable.tsx";
import { SearchField } from "../../../ui/search-field.tsx";
import type { AssetFileOptions } from "../../asset-file/asset-file.ts";
import { jsonFile } from "../../asset-file/formats.ts";
import type { Row } from "../../fields/row-kinds.ts";
import { Rows } from "../../fields/rows.tsx";
import { AssetWindow } from "../asset-window.tsx";
import { type CopiedSelection, getClipboardCommands, listenToClipboard } from "../clipboard.ts";
import type { WindowCommand } from "../commands.ts";
import { getZoomMenu } from "../zoom-menu.ts";
import type { Graph } from "./graph.ts";
import { toKindTitle } from "./kind-title.ts";
import { useGraph } from "./use-graph.ts";
import { GraphView, type GraphViewHandle } from "./view.tsx";

interface GraphWindowProps<B extends GraphBlock> {
	title: string;
	rootUrl: string | undefined;
	file: Pick<AssetFileOptions<PlainRecord>, "path" | "savedNotice" | "news">;
	graph: Graph<B>;
	/** The fields of a block. */
	getRows(block: B): Row<B, null>[];
	preview: ReactNode;
}

/*
 * The window of a graph: blocks to add at the left, the graph, and at the right its preview above the fields of the selected
 * block. Materials and effects are two kinds of it, nme/ and npe/.
 */
export function GraphWindow<B extends GraphBlock>({ title, rootUrl, file, graph, getRows, preview }: GraphWindowProps<B>) {
	const view = useRef<GraphViewHandle>(null);
	const fileOptions: AssetFileOptions<PlainRecord> = {
		...file,
		format: jsonFile(4),
		show: (record) => graph.show(record),
		collect: graph.collect,
		followMoves(moves) {
			followMoves(graph.blocks, moves);
			graph.refresh();
		},
	};
	useEffect(() => {
		const edited = onEditedObservable.add(() => graph.refresh());
		const stopClipboard = listenToClipboard(getCopied(graph));
		return () => {
			onEditedObservable.remove(edited);
			stopClipboard();
		};
	}, [graph]);
	return (
		<AssetWindow
			title={title}
			rootUrl={rootUrl}
			file={fileOptions}
			editCommands={getEditCommands(graph, view)}
			menus={[getZoomMenu(() => view.current)]}
		>
			<ResizablePanelGroup orientation="horizontal">
				<ResizablePanel defaultSize="14%" minSize="10%" className="bg-card">
					<BlockList names={graph.kind.blockNames} onAdd={(name) => view.current?.add(name)} />
				</ResizablePanel>
				<ResizableHandle />
				<ResizablePanel minSize="30%">
					<GraphView ref={view} graph={graph} />
				</ResizablePanel>
				<ResizableHandle />
				<ResizablePanel defaultSize="26%" minSize="18%" className="flex flex-col bg-card">
					<div className="aspect-square max-h-1/2 w-full shrink-0 border-b">{preview}</div>
					<Problem graph={graph} />
					<Inspector graph={graph} getRows={getRows} />
				</ResizablePanel>
			</ResizablePanelGroup>
		</AssetWindow>
	);
}

function BlockList({ names, onAdd }: { names: readonly string[]; onAdd(name: string): void }) {
	const [filter, setFilter] = useState("");
	const titles = names.map((name) => [name, toKindTitle(name)] as const);
	return (
		<div className="flex h-full flex-col gap-1 p-2">
			<SearchField label="Search blocks" value={filter} onChange={setFilter} />
			<div
				role="toolbar"
				aria-label="New blocks"
				aria-orientation="vertical"
				className="flex min-h-0 flex-1 flex-col overflow-x-hidden overflow-y-auto"
			>
				{titles
					.filter(([, title]) => title.toLowerCase().includes(filter.toLowerCase()))
					.map(([name, title]) => (
						<Button
							key={name}
							variant="ghost"
							className="h-auto shrink-0 justify-start py-1 text-left whitespace-normal"
							onClick={() => onAdd(name)}
						>
							{title}
						</Button>
					))}
			</div>
		</div>
	);
}

function Problem<B extends GraphBlock>({ graph }: { graph: Graph<B> }) {
	useGraph(graph);
	const { problem } = graph;
	return (
		problem && (
			<p role="alert" className="whitespace-normal border-b bg-destructive/20 p-2">
				The preview keeps its last look: {problem.message}.{problem.block && ` See "${problem.block.name}".`}
			</p>
		)
	);
}

function Inspector<B extends GraphBlock>({ graph, getRows }: Pick<GraphWindowProps<B>, "graph" | "getRows">) {
	useGraph(graph);
	const [block, second] = graph.selected;
	if (!block || second) {
		return (
			<EmptyState icon={MousePointerClick} title={second ? `${graph.selected.length} blocks` : "Nothing selected"}>
				{second ? "Select one of them to see its values." : "Click a block to see its values."}
			</EmptyState>
		);
	}
	const rows: Row<B, null>[] = [{ kind: "section", title: toKindTitle(block.getClassName()), rows: getRows(block) }];
	return (
		<div className="min-h-0 flex-1 overflow-y-auto p-2">
			<Rows key={getObjectKey(block)} rows={rows} object={block} editor={null} />
		</div>
	);
}

const getCopied = <B extends GraphBlock>(graph: Graph<B>): CopiedSelection => ({
	canCopy: () => graph.selected.length > 0,
	copy: () => graph.copySelected(),
	remove: () => graph.removeSelected(),
	paste: (text) => graph.paste(text),
});

function getEditCommands<B extends GraphBlock>(graph: Graph<B>, view: RefObject<GraphViewHandle | null>): WindowCommand[][] {
	return [
		[
			...getClipboardCommands(getCopied(graph)),
			{
				text: "Remove",
				keys: "Delete",
				isSceneKey: true,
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
				run() {
					graph.arrange();
					// Once the blocks are drawn where they lie now.
					requestAnimationFrame(() => view.current?.fit());
				},
			},
		],
	];
}
