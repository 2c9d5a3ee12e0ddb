import type { Node, Scene } from "korvale";
import { Component, createRef, type DragEvent, type KeyboardEvent } from "react";
import { flushSync } from "react-dom";
import { getKind } from "../../../kinds/index.ts";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { isNode } from "../../../tools/guards/nodes.ts";
import { isScene } from "../../../tools/guards/scene.ts";
import { isSprite } from "../../../tools/guards/sprites.ts";
import { findLightCluster } from "../../../tools/light/cluster.ts";
import { listen } from "../../../tools/listen.ts";
import {
	onNodeModifiedObservable,
	onNodesAddedObservable,
	onParticleSystemAddedObservable,
	onParticleSystemModifiedObservable,
	onSelectionChangedObservable,
	onSkeletonModifiedObservable,
	onSpriteModifiedObservable,
	onTextureModifiedObservable,
} from "../../../tools/observables.ts";
import { getMenuKeys, isDarwin, type SelectionKeys } from "../../../tools/os.ts";
import { onProjectConfigurationChangedObservable } from "../../../tools/project-configuration.ts";
import { waitNextAnimationFrame } from "../../../tools/tools.ts";
import { onEditedObservable } from "../../../tools/undoredo.ts";
import { BusyOverlay } from "../../../ui/busy-overlay.tsx";
import { RenameInput } from "../../../ui/rename-input.tsx";
import { listShown, Tree, type TreeHandle } from "../../../ui/tree.tsx";
import { renameObject } from "../../edits/rename.ts";
import { keepSelectionTogether, showCameraView } from "../../edits/select-object.ts";
import type { GraphObject } from "../../graph-object.ts";
import { isSceneInScope } from "../../keyboard-scope.ts";
import type { Editor } from "../../main.tsx";
import { areShortcutsPaused, isForSelection } from "../../paused-shortcuts.ts";
import { NodeClipboard } from "./clipboard.ts";
import { EditorGraphContextMenu } from "./context-menu.tsx";
import { GraphEmptyArea } from "./empty-area.tsx";
import { EditorGraphIcon } from "./icon.tsx";
import { EditorGraphLabel, getRowName, startDrag } from "./label.tsx";
import { outlineObjects } from "./outline.ts";
import { GraphPlayBar } from "./play-bar.tsx";
import { type GraphFilters, SceneTree } from "./scene-tree.ts";
import { GraphSearchBar, isFiltering } from "./search-bar.tsx";
import { addObjectToSelection, getSelectedRows, openWayToSelected, selectByClick, selectRowsOf } from "./selection.ts";
import { forEachRow, type GraphTreeNode, type RowId, sceneRowId } from "./tree-node.ts";
import { WorkBeforePlay } from "./work-before-play.ts";

interface GraphState {
	/** The rows in rename mode, in tree order. */
	renaming: readonly RowId[];
	/** The object of the context menu. */
	menuObject?: GraphObject | undefined;
	/** The scene of the running game, shown in place of the edited one. */
	playScene: Scene | null;
	/** Set by the code that starts a game, while its scene loads. */
	isLoading: boolean;
	autoRefreshPlayScene: boolean;
}

/**
 * The scene tree. Its selected rows are the editor's selection. It is notified of new and renamed objects; call `refresh` after
 * any other change. The rows are created in scene-tree.ts, selection.ts has the rules for selecting, and each edit has a module
 * of its own (remove, reparent, rename, paste …).
 */
export class EditorGraph extends Component<{ editor: Editor }, GraphState> {
	override state: GraphState = { renaming: [], playScene: null, isLoading: false, autoRefreshPlayScene: true };

	readonly clipboard = new NodeClipboard(this.props.editor);

	private readonly _sceneTree = new SceneTree();
	private _filters: GraphFilters = {
		search: "",
		showOnlyLights: false,
		showOnlyDecals: false,
		showOnlyScriptAttached: false,
		hideInstancedMeshes: false,
	};
	private _rows: GraphTreeNode[] = [];
	/** The scene has changed since the rows were made. */
	private _isStale = false;
	/** The rows that were expanded before a search, which expands the ancestors of all matches. */
	private _expandedBeforeSearch: ReadonlySet<RowId> | null = null;
	private _workBeforePlay: WorkBeforePlay | null = null;
	private _playTimer = 0;
	private _scrollTimer = 0;
	private readonly _tree = createRef<TreeHandle>();

	/** React only removes the panel after an error; another one is mounted in its place. */
	private readonly _stops: (() => void)[] = [];

	override componentDidMount() {
		const refresh = () => void this.refresh();
		// Labels read the objects' names while they are drawn.
		const redraw = () => this.forceUpdate();
		this._stops.push(
			// The rows are drawn in the next frame, but the next key may already need the selection.
			listen(onEditedObservable, ({ isAside }) => {
				this._isStale ||= !isAside;
			}),
			listen(onNodesAddedObservable, refresh),
			listen(onParticleSystemAddedObservable, refresh),
			listen(onProjectConfigurationChangedObservable, refresh),
			listen(onNodeModifiedObservable, redraw),
			listen(onSpriteModifiedObservable, redraw),
			listen(onTextureModifiedObservable, redraw),
			listen(onSkeletonModifiedObservable, redraw),
			listen(onParticleSystemModifiedObservable, redraw),
		);

		const listening = new AbortController();
		const { signal } = listening;
		this._stops.push(() => listening.abort());
		const clipboardEvents = {
			copy: () => this.copySelectedNodes(),
			cut: () => this.cutSelectedNodes(),
			paste: () => this.pasteSelectedNodes(),
		};
		for (const [name, run] of Object.entries(clipboardEvents)) {
			document.addEventListener(name, (event) => isForSelection(event) && isSceneInScope() && run(), { signal });
		}

		if (this.props.editor.layout?.preview?.scene) {
			refresh();
		}
	}

	/** Each change of the selection, or of what is selected, redraws the tree. */
	override componentDidUpdate() {
		const selected = this.getSelectedNodes().map(({ nodeData }) => nodeData);
		outlineObjects(this.props.editor.layout.preview.selectionOutlineLayer, selected);
		onSelectionChangedObservable.notify();
	}

	override componentWillUnmount() {
		clearInterval(this._playTimer);
		clearTimeout(this._scrollTimer);
		for (const stop of this._stops.splice(0)) {
			stop();
		}
	}

	/** The rows for the present state of the scene. They are only built once, however many edits there were. */
	get nodes(): GraphTreeNode[] {
		if (this._isStale) {
			this._isStale = false;
			this._buildRows();
		}
		return this._rows;
	}

	get scrollTop(): number {
		return this._tree.current?.scrollTop ?? 0;
	}

	set scrollTop(top: number) {
		if (this._tree.current) {
			this._tree.current.scrollTop = top;
		}
	}

	/** Shows the scene as it is now; resolves when the rows are in place. */
	async refresh(): Promise<void> {
		this._isStale = true;
		this.forceUpdate();
		await waitNextAnimationFrame();
	}

	getSelectedNodes(): GraphTreeNode[] {
		return getSelectedRows(this.nodes);
	}

	isNodeSelected(object: GraphObject): boolean {
		return this.getSelectedNodes().some((row) => row.nodeData === object);
	}

	/** Selects only this object. Unless the tree stays as it is, this expands the ancestors and scrolls to the row. */
	setSelectedNode(object: GraphObject, { stays = false } = {}): void {
		this._select(object, stays, () => selectRowsOf(this.nodes, object, !stays));
	}

	addToSelectedNodes(object: GraphObject, { stays = false } = {}): void {
		this._select(object, stays, () => addObjectToSelection(this.nodes, object));
	}

	private _select(object: GraphObject, stays: boolean, select: () => RowId | null) {
		let row = select();
		if (row === null && (this._filters.search || isFiltering(this._filters))) {
			// Without a row it couldn't be selected: a new object, or one that was clicked in the viewport.
			this._sceneTree.keep(object);
			this._buildRows();
			row = select();
		}
		this._scrollTo(stays ? null : row);
		this.forceUpdate();
	}

	/** For what stands for an object elsewhere: it is dragged like its row. */
	startDrag(nodeData: GraphObject, id: string, event: DragEvent): void {
		startDrag(this.props.editor, { nodeData, id }, event);
	}

	copySelectedNodes(): void {
		this.clipboard.copy(this.getSelectedNodes().map((row) => row.nodeData));
	}

	cutSelectedNodes(): void {
		this.clipboard.cut(this.getSelectedNodes().map((row) => row.nodeData));
	}

	pasteSelectedNodes(target: Node | null = null, keepWorldTransform = false): void {
		this.clipboard.paste(target, keepWorldTransform);
	}

	copySelectedNodeTransform(node: Node): void {
		this.clipboard.copyTransform(node);
	}

	pasteSelectedNodeTransform(node: Node): void {
		this.clipboard.pasteTransform(node);
	}

	/** Shows the scene of a game that starts; null returns to the edited scene and its selection. */
	setPlayScene(playScene: Scene | null): void {
		const { editor } = this.props;
		clearInterval(this._playTimer);
		if (playScene) {
			this._workBeforePlay ??= new WorkBeforePlay(editor);
			this._playTimer = window.setInterval(() => this.state.autoRefreshPlayScene && void this.refresh(), 1000);
		}
		// An open palette lists the objects of the former scene, and an open menu is for one of them.
		editor.commandPalette.forceUpdate();
		this.setState({ playScene, menuObject: undefined }, async () => {
			await this.refresh();
			const work = this._workBeforePlay;
			if (this.state.playScene !== playScene || !work) {
				return;
			}
			forEachRow(this.nodes, (row) => {
				row.isSelected = playScene ? row.id === sceneRowId : !row.isGroup && work.selected.has(row.nodeData);
			});
			if (!playScene) {
				this._workBeforePlay = null;
				this._leaveGame(work);
			}
			this.forceUpdate();
		});
	}

	/**
	 * React keeps the last but one state of a panel, and with an object of the game its whole scene and page. So the panels are drawn
	 * with the work of before, and then once more.
	 */
	private _leaveGame(work: WorkBeforePlay) {
		const { editor } = this.props;
		const { inspector, animations } = editor.layout;
		flushSync(() => work.giveBack(editor));
		requestAnimationFrame(() => {
			flushSync(() => {
				for (const panel of [this, inspector, animations]) {
					panel.forceUpdate();
				}
			});
			work.scrollBack(editor);
		});
	}

	override render() {
		const { editor } = this.props;
		const { playScene, isLoading, autoRefreshPlayScene } = this.state;
		return (
			<div data-testid="graph" data-keys="scene" data-shows-selection className="relative flex h-full w-full flex-col gap-1 p-1">
				{playScene && (
					<GraphPlayBar
						isFollowing={autoRefreshPlayScene}
						onFollow={(follow) => this.setState({ autoRefreshPlayScene: follow })}
						onRefresh={() => void this.refresh()}
					/>
				)}
				<GraphSearchBar filters={this._filters} onChange={(change) => this._filter(change)} />
				<div
					className="min-h-0 flex-1"
					// The menu key opens the menu for the selection, and not for a row that was clicked before.
					onContextMenuCapture={() => this.setState({ menuObject: this.getSelectedNodes()[0]?.nodeData })}
					onKeyDown={(event) => this._handleRenameKey(event)}
				>
					<EditorGraphContextMenu editor={editor} object={this.state.menuObject}>
						<Tree<GraphTreeNode>
							ref={this._tree}
							rows={this.nodes}
							getId={(row) => row.id}
							renderIcon={(row) => <EditorGraphIcon editor={editor} row={row} />}
							renderLabel={(row) => this._renderLabel(row)}
							onToggle={(row) => this._toggleRow(row)}
							onClick={(row, event) => this._handleNodeClicked(row, event)}
							onSpan={(rows, reached) => this._handleSpan(rows, reached)}
							onContextMenu={(row, event) => this._handleNodeContextMenu(row, event)}
							onDoubleClick={(row, event) => {
								this._toggleRow(row);
								this._handleNodeClicked(row, event);
							}}
							footer={<GraphEmptyArea editor={editor} notice={this._explainEmptiness()} />}
						/>
					</EditorGraphContextMenu>
				</div>
				{isLoading && <BusyOverlay />}
			</div>
		);
	}

	private _buildRows() {
		const { preview } = this.props.editor.layout;
		const scene = this.state.playScene ?? preview.scene;
		// Between two scenes or two runs of a game there is none, and nothing of the old scene may stay selected.
		if (!scene || scene.isDisposed) {
			this._rows = [];
			return;
		}
		this._sceneTree.update(scene, findLightCluster(scene) ?? preview.clusteredLightContainer, this._filters);
		this._rows = this._sceneTree.rows;
	}

	/** Some rows are shown during every search, so they would look like matches. */
	private _explainEmptiness(): string | null {
		const isFiltered = isFiltering(this._filters);
		if (!(isFiltered || this._filters.search) || this._sceneTree.hasFound) {
			return null;
		}
		return isFiltered ? "No object matches the filters." : "No object matches the search.";
	}

	private _renderLabel(row: GraphTreeNode) {
		const { renaming } = this.state;
		// A lamp in the clustered container may have another row, and only one field can have the keyboard.
		if (!renaming.includes(row.id) || listShown(this.nodes).rows.find(({ id }) => id === row.id) !== row) {
			return <EditorGraphLabel editor={this.props.editor} row={row} />;
		}
		return (
			<RenameInput name={getRowName(row)} isActive={renaming[0] === row.id} onEnd={(text, goOn) => this._endRenaming(row, text, goOn)} />
		);
	}

	private _filter(change: Partial<GraphFilters>) {
		this._filters = { ...this._filters, ...change };
		this._isStale = true;
		this._openFound();
		// The search may have hidden just the selected object that inspector and gizmo show.
		if (!this.state.playScene && this.getSelectedNodes().length > 0) {
			keepSelectionTogether(this.props.editor);
		}
		this.forceUpdate();
	}

	/**
	 * During a search, the matches are shown from the first one on. Afterwards the tree is expanded as before, and shows the first
	 * selected row. An object that search or filter have hidden is selected again if the inspector still shows it.
	 */
	private _openFound() {
		if (this._filters.search) {
			this._expandedBeforeSearch ??= collectExpanded(this._rows);
			forEachRow(this.nodes, (row) => {
				row.isExpanded = row.hasCaret;
			});
			this._scrollTo(this.nodes[0]?.id ?? null);
			return;
		}
		if (this._expandedBeforeSearch) {
			const expanded = this._expandedBeforeSearch;
			this._expandedBeforeSearch = null;
			forEachRow(this.nodes, (row) => {
				row.isExpanded = expanded.has(row.id);
			});
		}
		const inspected = this.props.editor.layout.inspector.state.editedObject as GraphObject | null; // otherwise it has no row
		if (this.getSelectedNodes().length === 0 && inspected && !isScene(inspected)) {
			selectRowsOf(this.nodes, inspected);
		}
		this._scrollTo(openWayToSelected(this.nodes));
	}

	private _toggleRow(row: GraphTreeNode) {
		const isExpanded = !row.isExpanded;
		forEachRow(this.nodes, (other) => {
			if (other.id === row.id) {
				other.isExpanded = isExpanded;
			}
		});
		this.forceUpdate();
	}

	private _handleSpan(rows: readonly GraphTreeNode[], reached: GraphTreeNode) {
		const spanned = new Set(rows.filter((row) => row === reached || this._sceneTree.isFound(row)));
		this._showObject(reached.nodeData);
		forEachRow(this.nodes, (row) => {
			row.isSelected = spanned.has(row);
		});
		this.forceUpdate();
	}

	private _handleNodeClicked(row: GraphTreeNode, event: SelectionKeys) {
		this._showObject(row.nodeData);
		const keys = { toggle: event.ctrlKey || event.metaKey, range: event.shiftKey };
		selectByClick(this.nodes, row, keys, (row) => this._sceneTree.isFound(row));
		this.forceUpdate();
	}

	private _showObject(object: GraphObject) {
		const { inspector, preview } = this.props.editor.layout;
		inspector.setEditedObject(object);
		if (isNode(object) || isSprite(object)) {
			preview.gizmo.setAttachedObject(object);
		}
		showCameraView(this.props.editor, object);
	}

	/** The menu applies to the selection, so the row is selected first. */
	private _handleNodeContextMenu(row: GraphTreeNode, event: SelectionKeys) {
		if (!row.isSelected) {
			this._handleNodeClicked(row, getMenuKeys(event));
		}
		this.setState({ menuObject: row.nodeData });
	}

	/** F2 (Enter on macOS) renames the selected rows. */
	private _handleRenameKey(event: KeyboardEvent) {
		if (event.key !== (isDarwin() ? "Enter" : "F2") || isDomTextInputFocused() || areShortcutsPaused()) {
			return;
		}
		event.preventDefault();
		// A range of rows also contains the children of collapsed rows, where no text field would be visible.
		const rows = listShown(this.nodes).rows.filter(
			({ isSelected, caption, nodeData }) => isSelected && !caption && (nodeData as { name?: string }).name && !getKind(nodeData)?.isOnly,
		);
		this._setRenaming(rows.map(({ id }) => id));
	}

	private _setRenaming(renaming: readonly RowId[]) {
		this.setState({ renaming });
		this._scrollTo(renaming[0] ?? null);
	}

	private _endRenaming({ id, nodeData }: GraphTreeNode, text: string | null, goOn: boolean) {
		this._setRenaming(goOn ? this.state.renaming.filter((other) => other !== id) : []);
		if (text !== null) {
			renameObject(nodeData as { name: string }, text); // only objects with names are renamed
		}
	}

	/** Waits until the rows are drawn. After several selections in a row, it only scrolls to the last. */
	private _scrollTo(id: RowId | null) {
		clearTimeout(this._scrollTimer);
		if (id !== null) {
			this._scrollTimer = window.setTimeout(() => this._tree.current?.scrollTo(id), 50);
		}
	}
}

function collectExpanded(rows: readonly GraphTreeNode[]): Set<RowId> {
	const expanded = new Set<RowId>();
	forEachRow(rows, (row) => row.isExpanded && expanded.add(row.id));
	return expanded;
}
