/*
 * Shows the project's folders as a tree that can be searched, browsed and dropped on. Reading
 * fetches a flat list of paths; building narrows it by the search and puts a new root node into
 * the state; rendering then marks the browsed folder. The set of expanded ids outlives the nodes,
 * which look themselves up in it when they are created. `follow` compares the entries of one
 * folder with the flat list and starts another read only if they differ.
 */
import { type FolderEntry, files, paths } from "desktop-shell/page";
import { Folder, FolderOpen } from "lucide-react";
import { Component, useState } from "react";
import { getPackageExtensions } from "../../../assets/index.ts";
import { agentDataDirectoryName } from "../../../project/agent-data.ts";
import { Yielder } from "../../../tools/yielder.ts";
import { cn } from "../../../ui/class-names.ts";
import { SearchField } from "../../../ui/search-field.tsx";
import { Tree } from "../../../ui/tree.tsx";
import { assetsDragType } from "../../dragged.ts";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";
import { type AssetsTreeNode, createFolderTree, isFaint, leaveOut, searchFolders } from "./folder-tree.ts";
import { dropOnFolder } from "./work/bring-in.tsx";

interface FolderPaneProps {
	browser: EditorAssetsBrowser;
	projectFolder: string;
	browsedPath: string;
}

/** The project's folders, with a search above them. What is open stays so when the tree is built anew. */
export class FolderPane extends Component<FolderPaneProps, { search: string; nodes: AssetsTreeNode[] }> {
	override state = { search: "", nodes: [] as AssetsTreeNode[] };

	/**
	 * Ids of open folders, changed in place. Nodes are created lazily and read it at that moment,
	 * so it must stay the same set that the tree was given.
	 */
	private readonly _expanded = new Set<string>();
	/**
	 * Paths relative to the project, in the sorted order that the tree relies on: subfolders
	 * directly follow their folder.
	 */
	private _folders: readonly string[] = [];
	/**
	 * The latest read, which `follow` awaits before it compares.
	 */
	private _reading = Promise.resolve();
	/** Folders that are listed but aren't in the tree, such as links. */
	private _unseen = new Set<string>();
	/**
	 * Number of the latest build. A search can take a while, and a build that finds a higher
	 * number here has been overtaken.
	 */
	private _builds = 0;
	/**
	 * The node that was marked last, kept so that its mark can be removed without searching the
	 * tree.
	 */
	private _browsed: AssetsTreeNode | undefined;

	override componentDidMount() {
		void this.refresh();
	}

	/** Searches for folders again. Resolves once the tree shows them. */
	refresh(): Promise<void> {
		this._reading = this._read();
		return this._reading;
	}

	private async _read(): Promise<void> {
		// A project without its folder has none.
		const folders = await files.listFolders(this.props.projectFolder, getPackageExtensions()).catch(() => []);
		// Takes out this folder together with its subfolders.
		this._folders = leaveOut(folders, agentDataDirectoryName);
		await this._build();
	}

	/** Other programs add and remove folders, too: reads the tree again if the subfolders of `path` have changed. */
	async follow(path: string, entries: readonly FolderEntry[]): Promise<void> {
		// The present tree may be up to date already, and a project can have many thousands of folders.
		await this._reading;
		const parent = paths.relative(this.props.projectFolder, path);
		const prefix = parent === "" ? "" : `${parent}/`;
		// Direct subfolders only: for "assets", the prefix "assets/" has 7 characters, so
		// "assets/a" stays, while "assets/a/b" has a slash after them and is dropped.
		const shown = new Set(this._folders.filter((id) => id.startsWith(prefix) && !id.includes("/", prefix.length)));
		// Packages are folders on disk, but the tree doesn't list them. Without this filter they
		// would look like new folders.
		const closed = getPackageExtensions();
		const found = entries
			.filter(({ name, isFolder }) => isFolder && !name.startsWith(".") && !closed.includes(paths.extname(name).toLowerCase()))
			.map(({ name }) => prefix + name)
			.filter((id) => id !== agentDataDirectoryName && !this._unseen.has(id));
		// Names in a folder are unique, so equal counts and no unknown name mean that both sets
		// are the same.
		if (found.length === shown.size && found.every((id) => shown.has(id))) {
			return;
		}
		await this.refresh();
		const listed = new Set(this._folders);
		// What the new read still doesn't list is remembered. Otherwise a link would count as a
		// change on each call and have the whole project read again. Folders that are listed by
		// now leave the set.
		this._unseen = new Set([...this._unseen, ...found].filter((id) => !listed.has(id)));
	}

	private async _build(): Promise<void> {
		const build = ++this._builds;
		const { search } = this.state;
		let folders = this._folders;
		if (search !== "") {
			const found = await searchFolders(folders, search, new Yielder());
			folders = found.folders;
			// An overtaken search expands nothing. What a search does expand stays open after the
			// text is cleared.
			for (const id of build === this._builds ? found.opened : []) {
				this._expanded.add(id);
			}
		}
		if (build === this._builds) {
			// Waits for React to apply the state, since `refresh` promises a tree that is already
			// shown.
			await new Promise<void>((resolve) => this.setState({ nodes: [createFolderTree(folders, this._expanded)] }, resolve));
		}
	}

	private readonly _toggle = (node: AssetsTreeNode) => {
		// The project itself can't be closed.
		if (node.id !== "/") {
			node.isExpanded = !node.isExpanded;
			// The node serves the present tree, the set those that are built later. The array in
			// the state is still the same, hence the forced update.
			this._expanded[node.isExpanded ? "add" : "delete"](node.id);
			this.forceUpdate();
		}
	};

	private _getPath({ id }: AssetsTreeNode): string {
		return paths.join(this.props.projectFolder, id);
	}

	/** The tree shows the current folder of the grid. */
	private _markBrowsed() {
		const { projectFolder, browsedPath } = this.props;
		let node: AssetsTreeNode | undefined = this.state.nodes[0];
		// The project folder itself gives no names, so its root node is marked. If the search has
		// left out a folder on the way, nothing is.
		for (const name of paths.relative(projectFolder, browsedPath).split("/").filter(Boolean)) {
			node = node?.childNodes.find((child) => child.name === name);
		}
		if (this._browsed) {
			this._browsed.isSelected = false;
		}
		if (node) {
			node.isSelected = true;
		}
		this._browsed = node;
	}

	override render() {
		const { browser, browsedPath } = this.props;
		const { search, nodes } = this.state;
		// Has to run before the tree below reads `isSelected`, as the browsed path or the nodes
		// may have changed since the last render.
		this._markBrowsed();
		return (
			<div
				className="flex h-full flex-col gap-1 p-1"
				data-testid="assets-tree"
				// Files that are selected beside it are what the keys mean.
				data-keys={browser.state.selectedKeys.some((path) => paths.dirname(path) === browsedPath) ? "elsewhere" : undefined}
			>
				<SearchField
					label="Search folders"
					placeholder="Search"
					value={search}
					onChange={(search) => this.setState({ search }, () => void this._build())}
				/>
				<div className="min-h-0 flex-1">
					<Tree
						rows={nodes}
						getId={(node) => node.id}
						renderLabel={(node) => <EditorAssetsTreeLabel browser={browser} node={node} path={this._getPath(node)} />}
						onToggle={this._toggle}
						onPress={(node) => browser.readAhead(this._getPath(node))}
						onClick={(node) => void browser.setBrowsePath(this._getPath(node))}
						onDoubleClick={this._toggle}
					/>
				</div>
			</div>
		);
	}
}

/** Files that are dropped here move into the folder, unless programs fill it. */
function EditorAssetsTreeLabel({ browser, node, path }: { browser: EditorAssetsBrowser; node: AssetsTreeNode; path: string }) {
	const [isOver, setOver] = useState(false);
	const Icon = node.id === "/" ? FolderOpen : Folder;
	return (
		<div
			className={cn("-ml-1 flex h-full items-center gap-2 rounded-sm px-1", isOver && "bg-muted")}
			onDragOver={(event) => {
				// Without this, the browser wouldn't send a drop here.
				event.preventDefault();
				event.stopPropagation();
				setOver(true);
			}}
			onDragLeave={() => setOver(false)}
			onDrop={(event) => {
				event.preventDefault();
				event.stopPropagation();
				setOver(false);
				const { types } = event.dataTransfer;
				// Files from the system are taken by any folder, dragged assets only by those that
				// aren't faint.
				if (types.includes("Files") || (!isFaint(node.id) && types.includes(assetsDragType))) {
					dropOnFolder(browser, event, path);
				}
			}}
		>
			<Icon className="size-4 shrink-0 text-muted-foreground" aria-hidden />
			<span className={cn("truncate", isFaint(node.id) && "opacity-35")} title={node.name}>
				{node.name}
			</span>
		</div>
	);
}
