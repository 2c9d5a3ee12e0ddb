import { type FolderEntry, files, paths, watchers } from "desktop-shell/page";
import { Component, createRef } from "react";
import { isAsset, isPackage } from "../../../assets/index.ts";
import { openAsset } from "../../../assets/open.ts";
import { followOtherWindows } from "../../../assets/reload.ts";
import { agentDataDirectoryName } from "../../../project/agent-data.ts";
import { followPath } from "../../../project/moves/follow-in-window.ts";
import { showChangedFiles, showReturned } from "../../../project/reload/returned.ts";
import { isRemnant } from "../../../project/scene-folder.ts";
import { onAssetsMovedObservable } from "../../../tools/asset-broadcasts.ts";
import { listen } from "../../../tools/listen.ts";
import { onAssetsBrowsedPathChanged, onProjectSavedObservable, onSelectedAssetChanged } from "../../../tools/observables.ts";
import type { SelectionKeys } from "../../../tools/os.ts";
import { onProjectConfigurationChangedObservable, projectConfiguration } from "../../../tools/project-configuration.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { toSearched } from "../../../tools/to-searched.ts";
import { ResizableHandle, ResizablePanel, ResizablePanelGroup } from "../../../ui/resizable.tsx";
import { selectByClick } from "../../../ui/select-by-click.ts";
import type { Editor } from "../../main.tsx";
import { tellFailure } from "../../tell-failure.ts";
import { FolderBreadcrumb } from "./breadcrumb.tsx";
import { FileKeys } from "./file-keys.tsx";
import { FolderPane } from "./folder-pane.tsx";
import type { AssetGridHandle } from "./grid.tsx";
import { GridArea } from "./grid-area.tsx";
import { AssetsToolbar } from "./toolbar.tsx";
import { importFiles } from "./work/bring-in.tsx";
import type { FileWork } from "./work/file-work.ts";
import { moveInto, renameAsset } from "./work/move.ts";
import { copySelected } from "./work/paste.ts";

export interface AssetsBrowserState {
	/** The folder that the grid shows; null before a project is open. */
	browsedPath: string | null;
	/** What the folder holds, in the order of the disk. Hidden entries are left out. */
	files: FolderEntry[];
	/** Some files in there aren't listed. */
	hidesFiles: boolean;
	/** Why the folder can't be shown. */
	failure: string | null;
	/** Absolute paths, in the order in which they were selected. Only files that the search shows. */
	selectedKeys: string[];
	/** The cell whose name is being typed. */
	renamedPath: string | null;
	gridSearch: string;
	showGeneratedFiles: boolean;
}

/** More than a large screen holds. */
const firstFiles = 500;
/** In milliseconds. A program that writes a file triggers many events. */
const minPause = 250;

const isFound = (name: string, search: string) => toSearched(name).includes(toSearched(search));

function keepListed(selectedKeys: string[], listed: readonly FolderEntry[]): string[] {
	if (selectedKeys.length === 0) {
		return selectedKeys;
	}
	const names = new Set(listed.map(({ name }) => name));
	return selectedKeys.filter((key) => names.has(paths.basename(key)));
}

async function leaveOutRemnants(folder: string, entries: FolderEntry[]): Promise<FolderEntry[]> {
	const scenes = entries.filter(({ name, isFolder }) => isFolder && isAsset(name, "scene"));
	const areRemnants = await Promise.all(scenes.map(({ name }) => isRemnant(paths.join(folder, name))));
	const remnants = new Set(scenes.filter((_, index) => areRemnants[index]));
	return remnants.size > 0 ? entries.filter((entry) => !remnants.has(entry)) : entries;
}

/**
 * The project's files: a tree of its folders, and the contents of one of them. The panel itself only handles navigation,
 * selection and search. Kinds of files are in src/assets, operations on files in work/.
 */
export class EditorAssetsBrowser extends Component<{ editor: Editor }, AssetsBrowserState> {
	override state: AssetsBrowserState = {
		browsedPath: null,
		files: [],
		hidesFiles: false,
		failure: null,
		selectedKeys: [],
		renamedPath: null,
		gridSearch: "",
		showGeneratedFiles: false,
	};

	/** What "Paste" copies. */
	copiedFiles: string[] = [];
	lastFileWork: FileWork | null = null;

	private readonly _grid = createRef<AssetGridHandle>();
	private readonly _tree = createRef<FolderPane>();
	/** Changes with each refresh, which creates all thumbnails again. */
	private _refreshes = 0;
	/** How often a file of the current folder has changed since it was opened. */
	private readonly _changes = new Map<string, number>();
	private _watch: ReturnType<typeof watchers.watch> | undefined;
	private _isListingSoon = false;
	private _listings = 0;
	/** The folder that was pressed last. Reading it begins before the click is complete. */
	private _ahead: { folder: string; reading: Promise<FolderEntry[]>; entries: FolderEntry[] } | undefined;
	private readonly _stops: (() => void)[] = [];

	override componentDidMount() {
		this._stops.push(
			followOtherWindows(this.props.editor),
			listen(onProjectConfigurationChangedObservable, () => this._openProject()),
			listen(onSelectedAssetChanged, (path) => void this._showFile(path)),
			// The first save of a project creates a scene.
			listen(onProjectSavedObservable, () => void this.refreshItems()),
			listen(onAssetsMovedObservable, (news) => {
				this.copiedFiles = this.copiedFiles.map((path) => followPath(path, news));
			}),
		);
		this._openProject();
	}

	override componentWillUnmount() {
		this._watch?.close();
		for (const stop of this._stops.splice(0)) {
			stop();
		}
	}

	get projectFolder(): string | null {
		return projectConfiguration.path && paths.dirname(projectConfiguration.path);
	}

	/** Reads the folder and the tree again. The search stays: otherwise, what is selected next would be more than the user sees now. */
	refresh(gridSearch = this.state.gridSearch): Promise<void> {
		const { browsedPath } = this.state;
		this._checkFiles();
		return Promise.all([browsedPath && this._browse(browsedPath, gridSearch), this._tree.current?.refresh()]).then(() => {});
	}

	/** The same, and ends the search, which may hide what the user wants to see. */
	refreshAll(): Promise<void> {
		return this.refresh("");
	}

	/** The same for the folder alone. */
	refreshFolder(): Promise<void> {
		this._checkFiles();
		return this.refreshItems();
	}

	/** Thumbnails, and images in the scene, may be older than their files. */
	private _checkFiles(): void {
		this._refreshes++;
		void showChangedFiles(this.props.editor);
	}

	/** Between press and click there is time to read a folder, so that its files appear right with the click. */
	readAhead(path: string): void {
		const folder = paths.normalize(path);
		const ahead = { folder, reading: files.list(folder, firstFiles), entries: [] as FolderEntry[] };
		this._ahead = ahead;
		ahead.reading.then(
			(entries) => void (ahead.entries = entries),
			() => {}, // opening the asset reports the error
		);
	}

	/** Resolves once the folder is listed. */
	setBrowsePath(path: string): Promise<void> {
		return this._browse(paths.normalize(path), "");
	}

	private async _browse(browsedPath: string, gridSearch: string): Promise<void> {
		const former = this.state.browsedPath;
		const isNew = browsedPath !== former || this.state.failure !== null;
		const ahead = this._ahead?.folder === browsedPath ? this._ahead : undefined;
		const first = this._getListed(browsedPath, ahead?.entries ?? []);
		this._ahead = undefined;
		if (isNew) {
			// Deselect what is elsewhere: nothing must be removed that isn't visible.
			this.setState({ files: first, selectedKeys: [], renamedPath: null, failure: null });
			this._followFolder(browsedPath);
		}
		this.setState({ browsedPath, gridSearch });
		onAssetsBrowsedPathChanged.notify(browsedPath);
		const isEmpty = isNew && first.length === 0;
		await this._list(browsedPath, isEmpty ? (ahead?.reading ?? files.list(browsedPath, firstFiles)) : undefined);
		if (former && former !== browsedPath && paths.dirname(former) === browsedPath) {
			this._grid.current?.scrollTo(former);
		}
	}

	/** Other programs put files here, too, and write over them. */
	private _followFolder(folder: string): void {
		this._watch?.close();
		this._changes.clear();
		const follow = ({ path }: { path: string }) => {
			this._changes.set(path, (this._changes.get(path) ?? 0) + 1);
			if (!this._isListingSoon) {
				this._isListingSoon = true;
				setTimeout(() => {
					this._isListingSoon = false;
					void this.refreshItems();
				}, minPause);
			}
		};
		// If a folder can't be watched, it is still shown, and "Refresh" reads it again.
		this._watch = watchers.watch(folder, { entriesOnly: true }, follow, () => {});
	}

	/** Changes when the thumbnail of a file must be created again. */
	getThumbnailKey(path: string): string {
		return `${this._refreshes} ${this._changes.get(path) ?? 0}`;
	}

	/** Lists the browsed folder again, and leaves search and tree alone. */
	async refreshItems(): Promise<void> {
		if (this.state.browsedPath) {
			await this._list(this.state.browsedPath);
		}
	}

	/** Show the first files while thousands of others are still being read. */
	private async _list(folder: string, first?: Promise<FolderEntry[]>): Promise<void> {
		const listing = ++this._listings;
		let entries: FolderEntry[] = [];
		let failure: string | null = null;
		try {
			const shown = await first?.then((entries) => leaveOutRemnants(folder, entries));
			if (shown && listing === this._listings) {
				this.setState({ files: this._getListed(folder, shown) });
			}
			// Later errors are only reported.
			await this._watch?.ready;
			entries = await leaveOutRemnants(folder, await files.list(folder));
		} catch (error) {
			const reason = reasonOf(error);
			failure = (await files.exists(folder)) ? reason : "It was removed or has another name now.";
		}
		if (listing !== this._listings) {
			return;
		}
		const listed = this._getListed(folder, entries);
		await new Promise<void>((resolve) =>
			this.setState(
				({ selectedKeys, renamedPath }) => ({
					files: listed,
					hidesFiles: !this.state.showGeneratedFiles && entries.some(({ name }) => name.startsWith("editor-generated_")),
					failure,
					selectedKeys: keepListed(selectedKeys, listed),
					renamedPath: renamedPath && (keepListed([renamedPath], listed)[0] ?? null),
				}),
				resolve,
			),
		);
		void showReturned(this.props.editor);
		void (failure === null ? this._tree.current?.follow(folder, entries) : this._tree.current?.refresh());
	}

	private _getListed(folder: string, entries: FolderEntry[]): FolderEntry[] {
		const isTop = folder === this.projectFolder;
		const { showGeneratedFiles } = this.state;
		return entries.filter(
			({ name }) =>
				!name.startsWith(".") &&
				!(isTop && name === agentDataDirectoryName) &&
				(showGeneratedFiles || !name.startsWith("editor-generated_")),
		);
	}

	/** Selects one file of the browsed folder alone and brings it into view, even if the search would hide it. */
	setSelectedFile(path: string): void {
		if (!this.state.selectedKeys.includes(path)) {
			this.setSelectedFiles([path]);
		}
	}

	/** The same for several. The first one comes into view. */
	setSelectedFiles(selectedKeys: string[]): void {
		const { browsedPath, gridSearch: search } = this.state;
		const [first] = selectedKeys;
		if (first && paths.dirname(first) === browsedPath) {
			const gridSearch = selectedKeys.every((path) => isFound(paths.basename(path), search)) ? search : "";
			this.setState({ gridSearch, selectedKeys }, () => this._grid.current?.scrollTo(first));
		}
	}

	addToSelectedFiles(path: string): void {
		if (!this.state.selectedKeys.includes(path)) {
			this.setState(({ selectedKeys }) => ({ selectedKeys: [...selectedKeys, path] }));
		}
	}

	isAssetsFolder(path = this.state.browsedPath): boolean {
		return this._isBelow("assets", path);
	}

	isSrcFolder(): boolean {
		return this._isBelow("src", this.state.browsedPath);
	}

	private _isBelow(name: string, path: string | null | undefined): boolean {
		return path?.startsWith(`${this.projectFolder}/${name}`) ?? false;
	}

	/** What the search hides is deselected: nobody wants to move or remove files that aren't visible. */
	search(gridSearch: string): void {
		this.setState(
			({ selectedKeys }) => ({ gridSearch, selectedKeys: selectedKeys.filter((path) => isFound(paths.basename(path), gridSearch)) }),
			() => {
				const [selected] = this.state.selectedKeys;
				if (gridSearch === "" && selected) {
					this._grid.current?.scrollTo(selected);
				}
			},
		);
	}

	/** The entries of the folder that match the search. */
	getShownFiles(): FolderEntry[] {
		const { files, gridSearch } = this.state;
		return gridSearch === "" ? files : files.filter(({ name }) => isFound(name, gridSearch));
	}

	private _getShownPaths(): string[] {
		return this.getShownFiles().map((file) => this.getPath(file));
	}

	getPath({ name }: FolderEntry): string {
		return paths.join(this.state.browsedPath!, name); // without a folder there are no files
	}

	selectAll(): void {
		this.setState({ selectedKeys: this._getShownPaths() });
	}

	handleClick(path: string, keys: SelectionKeys): void {
		this.setState(({ selectedKeys }) => ({ selectedKeys: selectByClick(selectedKeys, path, keys, () => this._getShownPaths()) }));
	}

	/** After a menu, the focus returns to the grid. */
	focusGrid(): void {
		this._grid.current?.focus();
	}

	/** What a double click does. */
	async open(path: string, isFolder: boolean): Promise<void> {
		if (isFolder && !isPackage(path)) {
			await this.setBrowsePath(path);
			return;
		}
		try {
			await (isFolder === isPackage(path) && openAsset(this.props.editor, path));
		} catch (error) {
			tellFailure(this.props.editor, error, `"${paths.basename(path)}" can't be opened: `);
		}
	}

	startRenaming(path: string): void {
		this.setState({ renamedPath: path });
	}

	/** Gets the typed text, or null to keep the name. */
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
		return moveInto(this, folder, this.state.selectedKeys);
	}

	importFiles(): Promise<void> {
		return importFiles(this);
	}

	isFolder(path: string): boolean {
		return this.state.files.some((file) => file.isFolder && this.getPath(file) === path);
	}

	report(message: string, error: unknown): void {
		this.props.editor.layout.console.error(`${message}: ${reasonOf(error)}`);
	}

	toggleGeneratedFiles(): void {
		this.setState(
			({ showGeneratedFiles }) => ({ showGeneratedFiles: !showGeneratedFiles }),
			() => void this.refreshAll(),
		);
	}

	override render() {
		const { browsedPath } = this.state;
		const { projectFolder } = this;
		return (
			<FileKeys browser={this}>
				<ResizablePanelGroup orientation="horizontal" className="h-full w-full" data-testid="assets-browser">
					<ResizablePanel defaultSize="25%" minSize="20%">
						{browsedPath && projectFolder && (
							<FolderPane key={projectFolder} ref={this._tree} browser={this} projectFolder={projectFolder} browsedPath={browsedPath} />
						)}
					</ResizablePanel>
					<ResizableHandle />
					<ResizablePanel defaultSize="75%" minSize="20%">
						<div className="flex h-full flex-col">
							<AssetsToolbar browser={this} />
							{browsedPath && projectFolder && (
								<>
									<FolderBreadcrumb
										projectFolder={projectFolder}
										folder={browsedPath}
										onPress={(folder) => this.readAhead(folder)}
										onBrowse={(folder) => void this.setBrowsePath(folder)}
									/>
									<GridArea ref={this._grid} browser={this} folder={browsedPath} />
								</>
							)}
						</div>
					</ResizablePanel>
				</ResizablePanelGroup>
			</FileKeys>
		);
	}

	private _openProject() {
		if (this.projectFolder) {
			this.copiedFiles = [];
			this.lastFileWork = null;
			void this.setBrowsePath(this.projectFolder);
		}
	}

	/** Another panel wants to show a file. */
	private async _showFile(path: string) {
		if (paths.basename(path).startsWith("editor-generated_")) {
			await new Promise<void>((resolve) => this.setState({ showGeneratedFiles: true }, resolve));
		}
		await this.setBrowsePath(paths.dirname(path));
		this.setSelectedFile(path);
		this.props.editor.layout.showPanel("assets-browser");
	}
}
