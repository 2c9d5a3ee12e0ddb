import type { Node, Scene } from "korvale";
import { Check, ListFilter } from "lucide-react";
import { Component, createRef, type DragEvent } from "react";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { isCamera, isClusteredLightContainer, isNode } from "../../../tools/guards/nodes.ts";
import { onNodeModifiedObservable, onNodesAddedObservable, onSkeletonModifiedObservable } from "../../../tools/observables.ts";
import { isDarwin } from "../../../tools/os.ts";
import { onProjectConfigurationChangedObservable } from "../../../tools/project-configuration.ts";
import { waitNextAnimationFrame } from "../../../tools/tools.ts";
import { Button } from "../../../ui/button.tsx";
import {
	ContextMenu,
	ContextMenuContent,
	ContextMenuSub,
	ContextMenuSubContent,
	ContextMenuSubTrigger,
	ContextMenuTrigger,
} from "../../../ui/context-menu.tsx";
import {
	DropdownMenu,
	DropdownMenuContent,
	DropdownMenuItem,
	DropdownMenuSeparator,
	DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { Input } from "../../../ui/input.tsx";
import { Tree, type TreeHandle } from "../../../ui/tree.tsx";
import type { Editor } from "../../main.tsx";
import { buildTree, type GraphFilters } from "./build-tree.ts";
import { NodeClipboard } from "./clipboard.ts";
import { AddCommandItems, EditorGraphContextMenu } from "./context-menu.tsx";
import { EditorGraphIcon } from "./icon.tsx";
import { EditorGraphLabel, graphNodeDragType } from "./label.tsx";
import { setNewParentForGraphSelectedNodes } from "./reparent.ts";
import { addObjectToSelection, getSelectedRows, selectByClick, selectObject } from "./selection.ts";
import { forEachRow, type GraphObject, type GraphTreeNode } from "./tree-node.ts";

interface GraphState extends GraphFilters {
	nodes: GraphTreeNode[];
	/** A click in the panel gives it the keys for renaming, until the pointer leaves it. */
	isFocused: boolean;
	renamingIds: ReadonlySet<string | number>;
}

type PointerKeys = { ctrlKey: boolean; metaKey: boolean; shiftKey: boolean };

const filters: [text: string, property: "hideInstancedMeshes" | "showOnlyLights" | "showOnlyDecals" | "showOnlyScriptAttached"][] = [
	["Hide Instanced Meshes", "hideInstancedMeshes"],
	["Show Only Lights", "showOnlyLights"],
	["Show Only Decals", "showOnlyDecals"],
	["Show Only Script Attached", "showOnlyScriptAttached"],
];

/**
 * The tree of the scene; its selected rows are the editor's selection. The panel watches nothing: whoever changes the
 * scene calls `refresh`. The tree is built in build-tree.ts, the selection rules are in selection.ts, and each edit
 * (remove, reparent, clipboard, …) has a module of its own.
 */
export class EditorGraph extends Component<{ editor: Editor }, GraphState> {
	override state: GraphState = {
		nodes: [],
		search: "",
		isFocused: false,
		showOnlyLights: false,
		showOnlyDecals: false,
		showOnlyScriptAttached: false,
		hideInstancedMeshes: false,
		renamingIds: new Set(),
	};

	readonly clipboard = new NodeClipboard(this.props.editor);

	/** The rows in place; the state follows at the next display. */
	private _rows: GraphTreeNode[] = [];
	private _scrollTimer = 0;
	private readonly _tree = createRef<TreeHandle>();

	override componentDidMount() {
		const refresh = () => void this.refresh();
		onNodesAddedObservable.add(refresh);
		onProjectConfigurationChangedObservable.add(refresh);
		onNodeModifiedObservable.add(() => this._redraw());
		onSkeletonModifiedObservable.add(() => this._redraw());
		const clipboardEvents = {
			copy: () => this.copySelectedNodes(),
			cut: () => this.cutSelectedNodes(),
			paste: () => this.pasteSelectedNodes(null, false),
		};
		for (const [name, run] of Object.entries(clipboardEvents)) {
			document.addEventListener(name, () => !isDomTextInputFocused() && run());
		}
		document.addEventListener("keyup", (event) => this._handleRenameKey(event));
	}

	/** Rebuilds the rows from the scene; resolves when they are in place. */
	async refresh(): Promise<void> {
		const { scene, clusteredLightContainer } = this.props.editor.layout.preview;
		if (scene) {
			const container = scene.lights.find(isClusteredLightContainer) ?? clusteredLightContainer;
			this._rows = buildTree(scene, container, this.state, this._rows);
			this._redraw();
		}
		await waitNextAnimationFrame();
	}

	getSelectedNodes(): GraphTreeNode[] {
		return getSelectedRows(this._rows);
	}

	isNodeSelected(object: GraphObject): boolean {
		return this.getSelectedNodes().some((row) => row.nodeData === object);
	}

	/** Makes an object the only selected one, opens the way to its row and scrolls there. */
	setSelectedNode(object: GraphObject): void {
		const id = selectObject(this._rows, object, this.props.editor.layout.preview.clusteredLightContainer);
		this._redraw();
		this._scrollTo(id);
	}

	addToSelectedNodes(object: GraphObject): void {
		const id = addObjectToSelection(this._rows, object);
		this._redraw();
		this._scrollTo(id);
	}

	copySelectedNodes(): void {
		this.clipboard.copy(this.getSelectedNodes().map((row) => row.nodeData));
		this._redraw();
	}

	cutSelectedNodes(): void {
		this.clipboard.cut(this.getSelectedNodes().map((row) => row.nodeData));
		this._redraw();
	}

	pasteSelectedNodes(target: Node | null = null, keepPlace = false): void {
		this.clipboard.paste(target, keepPlace);
	}

	override render() {
		const { editor } = this.props;
		return (
			<div
				className="flex h-full w-full flex-col gap-1 p-1"
				onClick={() => this.setState({ isFocused: true })}
				onMouseLeave={() => this.setState({ isFocused: false })}
			>
				<div className="flex items-center gap-1">
					<Input
						aria-label="Search the scene"
						placeholder="Search..."
						value={this.state.search}
						onChange={(event) => this.setState({ search: event.currentTarget.value }, () => void this.refresh())}
					/>
					{this._renderFilterMenu()}
				</div>
				<div className="min-h-0 flex-1">
					<Tree<GraphTreeNode>
						ref={this._tree}
						rows={this.state.nodes}
						getId={(row) => row.id}
						renderIcon={(row) => <EditorGraphIcon editor={editor} row={row} />}
						renderLabel={(row) => (
							<EditorGraphContextMenu editor={editor} object={row.nodeData}>
								<EditorGraphLabel
									editor={editor}
									row={row}
									renaming={this.state.renamingIds.has(row.id)}
									onRenameEnd={() => this.setState({ renamingIds: new Set() })}
								/>
							</EditorGraphContextMenu>
						)}
						onToggle={(row) => this._toggleRow(row)}
						onClick={(row, event) => this._handleNodeClicked(row, event)}
						onContextMenu={(row, event) => !row.isSelected && this._handleNodeClicked(row, event)}
						onDoubleClick={(row, event) => {
							this._toggleRow(row);
							this._handleNodeClicked(row, event);
						}}
						footer={this._renderDropArea()}
					/>
				</div>
			</div>
		);
	}

	private _renderFilterMenu() {
		return (
			<DropdownMenu>
				<DropdownMenuTrigger asChild>
					<Button variant="ghost" size="icon" aria-label="Filters">
						<ListFilter className="size-4" />
					</Button>
				</DropdownMenuTrigger>
				<DropdownMenuContent>
					{filters.map(([text, property], index) => (
						<div key={property}>
							<DropdownMenuItem
								onClick={() =>
									this.setState(
										(state) => ({ ...state, [property]: !state[property] }),
										() => void this.refresh(),
									)
								}
							>
								<Check className={`size-4 ${this.state[property] ? "" : "invisible"}`} />
								{text}
							</DropdownMenuItem>
							{index === 0 && <DropdownMenuSeparator />}
						</div>
					))}
				</DropdownMenuContent>
			</DropdownMenu>
		);
	}

	/** The empty space below the rows: drops move to the root, its menu adds there. */
	private _renderDropArea() {
		return (
			<ContextMenu>
				<ContextMenuTrigger asChild>
					<div
						data-testid="graph-empty-area"
						className="min-h-20 flex-1"
						onDragOver={(event) => event.preventDefault()}
						onDrop={(event) => this._handleDropEmpty(event)}
					/>
				</ContextMenuTrigger>
				<ContextMenuContent>
					<ContextMenuSub>
						<ContextMenuSubTrigger>Add</ContextMenuSubTrigger>
						<ContextMenuSubContent>
							<AddCommandItems editor={this.props.editor} />
						</ContextMenuSubContent>
					</ContextMenuSub>
				</ContextMenuContent>
			</ContextMenu>
		);
	}

	private _redraw() {
		this._rows = [...this._rows];
		this.setState({ nodes: this._rows });
	}

	private _toggleRow(row: GraphTreeNode) {
		const isExpanded = !row.isExpanded;
		forEachRow(this._rows, (other) => {
			if (other.id === row.id) {
				other.isExpanded = isExpanded;
			}
		});
		this._redraw();
	}

	private _handleNodeClicked(row: GraphTreeNode, event: PointerKeys) {
		const { inspector, preview } = this.props.editor.layout;
		const object = row.nodeData;
		inspector.setEditedObject(object);
		if (isNode(object)) {
			preview.gizmo.setAttachedObject(object);
		}
		if (isCamera(object)) {
			preview.setCameraPreviewActive(object);
		}
		selectByClick(this._rows, row.id, { toggle: event.ctrlKey || event.metaKey, range: event.shiftKey });
		this._redraw();
	}

	private _handleDropEmpty(event: DragEvent) {
		event.preventDefault();
		const scene: Scene | undefined = this.props.editor.layout.preview.scene;
		if (scene && event.dataTransfer.getData(graphNodeDragType)) {
			setNewParentForGraphSelectedNodes(this.props.editor, scene, event.shiftKey);
		}
	}

	/** F2 (Enter on macOS) renames the selected rows, while no text input has the keys. */
	private _handleRenameKey(event: KeyboardEvent) {
		if (event.key !== (isDarwin() ? "Enter" : "F2") || !this.state.isFocused || isDomTextInputFocused()) {
			return;
		}
		const rows = this.getSelectedNodes().filter((row) => !row.caption && (row.nodeData as { name?: string }).name);
		this.setState({ renamingIds: new Set(rows.map((row) => row.id)) });
	}

	/** Several selections in a row scroll once, to the last. */
	private _scrollTo(id: string | number | null) {
		clearTimeout(this._scrollTimer);
		if (id !== null) {
			this._scrollTimer = window.setTimeout(() => this._tree.current?.scrollTo(id), 50);
		}
	}
}
