import { type FolderEntry, files, paths } from "desktop-shell/page";
import { FolderX } from "lucide-react";
import { Component, createRef, type DragEvent, type KeyboardEvent, type MouseEvent } from "react";
import { agentDataDirectoryName } from "../../../project/agent-data.ts";
import { followOtherWindows } from "../../../project/reload/reload-asset.ts";
import { Breath } from "../../../tools/breath.ts";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { onAssetsBrowsedPathChanged, onProjectSavedObservable, onSelectedAssetChanged } from "../../../tools/observables.ts";
import { isDarwin } from "../../../tools/os.ts";
import { onProjectConfigurationChangedObservable, projectConfiguration } from "../../../tools/project-configuration.ts";
import { EmptyState } from "../../../ui/empty-state.tsx";
import { ResizableHandle, ResizablePanel, ResizablePanelGroup } from "../../../ui/resizable.tsx";
import { assetsDragType, readDragged } from "../../dragged.ts";
import type { Editor } from "../../main.tsx";
import { getAssetKind, getPackageExtensions } from "./asset-kinds.tsx";
import { FolderBreadcrumb } from "./breadcrumb.tsx";
import { AssetsContextMenu } from "./context-menu.tsx";
import { FolderPane } from "./folder-pane.tsx";
import { type AssetsTreeNode, buildFolderTree } from "./folder-tree.ts";
import { AssetGrid, type AssetGridHandle } from "./grid.tsx";
import { selectByClick } from "./selection.ts";
import { AssetsToolbar } from "./toolbar.tsx";
import { dropSystemFiles, importFiles } from "./work/bring-in.tsx";
import { moveSelectedTo, renameAsset } from "./work/move.ts";
import { copySelected } from "./work/paste.ts";

export interface AssetsBrowserState {
	/** The folder that the grid shows; null before a project is open. */
	browsedPath: string | null;
	/** What the folder holds, in the order of the disk. Hidden entries are left out. */
	files: FolderEntry[];
	/** Why the folder can't be shown. */
	failure: string | null;
	/** Absolute paths, in the order in which they were selected. */
	selectedKeys: string[];
	/** The cell whose name is being typed. */
	renamedPath: string | null;
	gridSearch: string;
	treeSearch: string;
	filesTreeNodes: AssetsTreeNode[];
	showGeneratedFiles: boolean;
}

/**
 * The files of the project: a tree of its folders, and what one of them holds. The panel knows what is browsed, selected and
 * searched. Kinds of files stand in asset-kinds.tsx, work on files in work/, new assets in create/.
 */
export class EditorAssetsBrowser extends Component<{ editor: Editor }, AssetsBrowserState> {
	override state: AssetsBrowserState = {
		browsedPath: null,
		files: [],
		failure: null,
		selectedKeys: [],
		renamedPath: null,
		gridSearch: "",
		treeSearch: "",
		filesTreeNodes: [],
		showGeneratedFiles: false,
	};

	/** What "Paste" copies. */
	copiedFiles: string[] = [];

	private readonly _grid = createRef<AssetGridHandle>();
	private readonly _expanded = new Set<string>();
	private _folders: string[] = [];
	private _markedNode: AssetsTreeNode | undefined;
	/** Pictures of one refresh stay; the next makes them anew. */
	refreshes = 0;
	private _listings = 0;
	private _treeBuilds = 0;
	private _isPointerOverGrid = false;
	private readonly _stops: (() => void)[] = [];

	override componentDidMount() {
		const project = onProjectConfigurationChangedObservable.add(() => this._openProject());
		const asset = onSelectedAssetChanged.add((path) => void this._showFile(path));
		// The first save of a project makes a scene.
		const saved = onProjectSavedObservable.add(() => void this.refreshItems());
		document.addEventListener("keydown", this._handleKey);
		this._stops.push(
			followOtherWindows(this.props.editor),
			() => onProjectConfigurationChangedObservable.remove(project),
			() => onSelectedAssetChanged.remove(asset),
			() => onProjectSavedObservable.remove(saved),
			() => document.removeEventListener("keydown", this._handleKey),
		);
		this._openProject();
	}

	override componentWillUnmount() {
		for (const stop of this._stops.splice(0)) {
			stop();
		}
	}

	get projectFolder(): string | null {
		return projectConfiguration.path && paths.dirname(projectConfiguration.path);
	}

	/** Reads folder and tree anew. */
	refresh(): Promise<void> {
		const { browsedPath } = this.state;
		this.refreshes++;
		return Promise.all([browsedPath && this.setBrowsePath(browsedPath), this._refreshTree()]).then(() => {});
	}

	/** Resolves once the folder is listed. */
	async setBrowsePath(path: string): Promise<void> {
		const browsedPath = paths.normalize(path);
		if (browsedPath !== this.state.browsedPath) {
			// What is selected elsewhere must not be removed unseen.
			this.setState({ files: [], selectedKeys: [], renamedPath: null, failure: null });
		}
		this.setState({ browsedPath, gridSearch: "" }, () => this._markBrowsed());
		onAssetsBrowsedPathChanged.notify(browsedPath);
		await this.refreshItems(browsedPath);
	}

	/** Lists the browsed folder again, and leaves search and tree alone. */
	async refreshItems(folder = this.state.browsedPath): Promise<void> {
		if (!folder) {
			return;
		}
		const listing = ++this._listings;
		let entries: FolderEntry[] = [];
		let failure: string | null = null;
		try {
			entries = await files.list(folder);
		} catch (error) {
			failure = error instanceof Error ? error.message : String(error);
		}
		if (listing !== this._listings) {
			return;
		}
		const isListed = ({ name }: FolderEntry) =>
			!name.startsWith(".") &&
			!(name === agentDataDirectoryName && folder === this.projectFolder) &&
			(this.state.showGeneratedFiles || !name.startsWith("editor-generated_"));
		const listed = entries.filter(isListed);
		const names = new Set(listed.map(({ name }) => name));
		await new Promise<void>((resolve) =>
			this.setState(
				({ selectedKeys }) => ({ files: listed, failure, selectedKeys: selectedKeys.filter((key) => names.has(paths.basename(key))) }),
				resolve,
			),
		);
	}

	/** Selects one file alone and brings it into view. */
	setSelectedFile(path: string): void {
		if (!this.state.selectedKeys.includes(path)) {
			this.setState({ selectedKeys: [path] }, () => this._grid.current?.scrollTo(path));
		}
	}

	addToSelectedFiles(path: string): void {
		if (!this.state.selectedKeys.includes(path)) {
			this.setState(({ selectedKeys }) => ({ selectedKeys: [...selectedKeys, path] }));
		}
	}

	isAssetsFolder(): boolean {
		return this._isBelow("assets");
	}

	isSrcFolder(): boolean {
		return this._isBelow("src");
	}

	private _isBelow(name: string): boolean {
		return this.state.browsedPath?.startsWith(`${this.projectFolder}/${name}`) ?? false;
	}

	/** Absolute paths of the cells that the user sees, in their order. */
	getListed(): string[] {
		return this._search().map(({ name }) => paths.join(this.state.browsedPath!, name));
	}

	handleClick(path: string, event: MouseEvent): void {
		event.stopPropagation();
		const getListed = () => this.state.files.map(({ name }) => paths.join(this.state.browsedPath!, name));
		const { ctrlKey, metaKey, shiftKey } = event;
		this.setState(({ selectedKeys }) => ({ selectedKeys: selectByClick(selectedKeys, path, { ctrlKey, metaKey, shiftKey }, getListed) }));
	}

	/** After a menu, the keys are the grid's again. */
	focusGrid(): void {
		this._grid.current?.focus();
	}

	/** What a double click does. */
	async open(path: string, isFolder: boolean): Promise<void> {
		const kind = getAssetKind(path);
		if (isFolder && !kind?.isPackage) {
			await this.setBrowsePath(path);
			return;
		}
		try {
			await (kind?.isPackage ? isFolder && kind.open?.(this.props.editor, path) : kind?.open?.(this.props.editor, path));
		} catch (error) {
			this.report(`"${paths.basename(path)}" can't be opened`, error);
		}
	}

	startRenaming(path: string): void {
		this.setState({ renamedPath: path });
	}

	/** With the text that was typed, or null to leave the name as it is. */
	async endRenaming(text: string | null): Promise<void> {
		const { renamedPath } = this.state;
		this.setState({ renamedPath: null });
		if (renamedPath && text !== null) {
			await renameAsset(this, renamedPath, text);
		}
	}

	copySelectedFiles(): void {
		copySelected(this).catch((error) => this.report("The paths could not be copied", error));
	}

	handleMoveSelectedFilesTo(folder: string): Promise<void> {
		return moveSelectedTo(this, folder);
	}

	/** What the drag carries only says that it comes from here: the whole selection moves. */
	async dropAssets(event: DragEvent, folder: string): Promise<void> {
		if (readDragged(event, assetsDragType).length > 0) {
			await this.handleMoveSelectedFilesTo(folder);
		}
	}

	importFiles(): Promise<void> {
		return importFiles(this);
	}

	isFolder(path: string): boolean {
		return this.state.files.some(({ name, isFolder }) => isFolder && paths.join(this.state.browsedPath!, name) === path);
	}

	report(message: string, error: unknown): void {
		this.props.editor.layout.console.error(`${message}: ${error instanceof Error ? error.message : error}`);
	}

	toggleGeneratedFiles(): void {
		this.setState(
			({ showGeneratedFiles }) => ({ showGeneratedFiles: !showGeneratedFiles }),
			() => void this.refresh(),
		);
	}

	searchTree(treeSearch: string): void {
		this.setState({ treeSearch }, () => void this._buildTree());
	}

	getFolder(node: AssetsTreeNode): string {
		return paths.join(this.projectFolder!, node.id);
	}

	browseTreeNode(node: AssetsTreeNode): void {
		void this.setBrowsePath(this.getFolder(node));
	}

	toggleFolder(node: AssetsTreeNode): void {
		if (node.id !== "/") {
			node.isExpanded = !node.isExpanded;
			this._expanded[node.isExpanded ? "add" : "delete"](node.id);
			this.forceUpdate();
		}
	}

	override render() {
		const { browsedPath, failure } = this.state;
		return (
			<ResizablePanelGroup orientation="horizontal" className="h-full w-full" data-testid="assets-browser">
				<ResizablePanel defaultSize="25%" minSize="20%">
					<FolderPane browser={this} />
				</ResizablePanel>
				<ResizableHandle />
				<ResizablePanel defaultSize="75%">
					<div className="flex h-full flex-col">
						<AssetsToolbar browser={this} />
						{browsedPath && this.projectFolder && (
							<FolderBreadcrumb
								projectFolder={this.projectFolder}
								folder={browsedPath}
								onBrowse={(folder) => void this.setBrowsePath(folder)}
							/>
						)}
						{browsedPath && (
							<AssetsContextMenu browser={this}>
								<div
									className="min-h-0 flex-1 transition-colors data-[drag-over]:bg-foreground/10"
									onKeyDown={(event) => this._renameByKey(event)}
									onPointerMove={() => this._setPointerOverGrid(true)}
									onPointerLeave={() => this._setPointerOverGrid(false)}
									onDragOver={(event) => this._acceptDrag(event)}
									onDragLeave={({ currentTarget }) => currentTarget.removeAttribute("data-drag-over")}
									onDrop={(event) => this._drop(event)}
								>
									{failure ? (
										<EmptyState icon={FolderX} title="This folder can't be shown">
											<p>{failure}</p>
										</EmptyState>
									) : (
										<AssetGrid ref={this._grid} browser={this} folder={browsedPath} entries={this._search()} />
									)}
								</div>
							</AssetsContextMenu>
						)}
					</div>
				</ResizablePanel>
			</ResizablePanelGroup>
		);
	}

	private _setPointerOverGrid(isOver: boolean) {
		this._isPointerOverGrid = isOver;
	}

	private _renameByKey(event: KeyboardEvent) {
		const path = this.state.selectedKeys.at(-1);
		if (path && event.key === (isDarwin() ? "Enter" : "F2") && !event.repeat && this.state.renamedPath === null) {
			event.preventDefault();
			event.stopPropagation();
			this.startRenaming(path);
		}
	}

	private _acceptDrag(event: DragEvent) {
		event.preventDefault();
		const { types } = event.dataTransfer;
		event.currentTarget.toggleAttribute("data-drag-over", types.length === 1 && types[0] === "Files");
	}

	private _drop(event: DragEvent) {
		event.preventDefault();
		event.currentTarget.removeAttribute("data-drag-over");
		if (event.dataTransfer.files.length > 0) {
			void dropSystemFiles(this, event.dataTransfer.files);
		}
	}

	private _search(): FolderEntry[] {
		const search = this.state.gridSearch.toLowerCase();
		return search === "" ? this.state.files : this.state.files.filter(({ name }) => name.toLowerCase().includes(search));
	}

	private _openProject() {
		const folder = this.projectFolder;
		if (folder) {
			this.copiedFiles = [];
			this._expanded.clear();
			void this._refreshTree();
			void this.setBrowsePath(folder);
		}
	}

	private async _refreshTree(): Promise<void> {
		if (this.projectFolder) {
			this._folders = await files.listFolders(this.projectFolder, getPackageExtensions()).catch(() => []);
			await this._buildTree();
		}
	}

	private async _buildTree(): Promise<void> {
		const build = ++this._treeBuilds;
		const breath = new Breath();
		// To read a long list took its time already.
		await breath.pause();
		const childNodes = await buildFolderTree(this._folders, {
			search: this.state.treeSearch,
			expanded: this._expanded,
			hidden: agentDataDirectoryName,
			breath,
		});
		if (build === this._treeBuilds) {
			this.setState({ filesTreeNodes: [{ id: "/", name: "Project", isExpanded: true, childNodes }] }, () => this._markBrowsed());
		}
	}

	/** The tree shows where the grid is. */
	private _markBrowsed() {
		const { browsedPath, filesTreeNodes } = this.state;
		let node: AssetsTreeNode | undefined = filesTreeNodes[0];
		for (const name of browsedPath && this.projectFolder
			? paths.relative(this.projectFolder, browsedPath).split("/").filter(Boolean)
			: []) {
			node = node?.childNodes?.find((child) => child.name === name);
		}
		if (node !== this._markedNode || !node?.isSelected) {
			if (this._markedNode) {
				this._markedNode.isSelected = false;
			}
			if (node) {
				node.isSelected = true;
			}
			this._markedNode = node;
			this.forceUpdate();
		}
	}

	/** Another panel points to a file. */
	private async _showFile(path: string) {
		await this.setBrowsePath(paths.dirname(path));
		this.setSelectedFile(path);
		this.props.editor.layout.selectTab("assets-browser");
	}

	private readonly _handleKey = (event: globalThis.KeyboardEvent) => {
		const isAll = event.key.toLowerCase() === "a" && (event.ctrlKey || event.metaKey);
		if (isAll && this._isPointerOverGrid && this.state.browsedPath && !isDomTextInputFocused()) {
			event.preventDefault();
			this.setState(({ files, browsedPath }) => ({ selectedKeys: files.map(({ name }) => paths.join(browsedPath!, name)) }));
		}
	};
}
