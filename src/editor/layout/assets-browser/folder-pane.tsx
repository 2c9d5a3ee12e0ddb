import { Folder, FolderOpen } from "lucide-react";
import { useState } from "react";
import { cn } from "../../../ui/class-names.ts";
import { Tree } from "../../../ui/tree.tsx";
import { assetsDragType } from "../../dragged.ts";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";
import { type AssetsTreeNode, isFaint } from "./folder-tree.ts";
import { SearchField } from "./search-field.tsx";

/** The project's folders, with a search above them. */
export function FolderPane({ browser }: { browser: EditorAssetsBrowser }) {
	const { filesTreeNodes, treeSearch } = browser.state;
	return (
		<div className="flex h-full flex-col gap-1 p-1" data-testid="assets-tree">
			<SearchField label="Search folders" value={treeSearch} onChange={(search) => browser.searchTree(search)} />
			<div className="min-h-0 flex-1">
				<Tree
					rows={filesTreeNodes}
					getId={(node) => node.id}
					renderIcon={(node) => {
						const Icon = node.id === "/" ? FolderOpen : Folder;
						return <Icon className="size-4 shrink-0 text-muted-foreground" aria-hidden />;
					}}
					renderLabel={(node) => <EditorAssetsTreeLabel browser={browser} node={node} />}
					onToggle={(node) => browser.toggleFolder(node)}
					onClick={(node) => browser.browseTreeNode(node)}
					onDoubleClick={(node) => browser.toggleFolder(node)}
				/>
			</div>
		</div>
	);
}

/** Assets that are dropped here move into the folder, if it is one for assets. */
function EditorAssetsTreeLabel({ browser, node }: { browser: EditorAssetsBrowser; node: AssetsTreeNode }) {
	const [isOver, setOver] = useState(false);
	if (node.id === "/") {
		return <span>{node.name}</span>;
	}
	return (
		<div
			className={cn("flex h-full items-center rounded-sm px-1", isOver && "bg-muted", isFaint(node.id) && "opacity-35")}
			onDragOver={(event) => {
				event.preventDefault();
				event.stopPropagation();
				setOver(true);
			}}
			onDragLeave={() => setOver(false)}
			onDrop={(event) => {
				event.preventDefault();
				event.stopPropagation();
				setOver(false);
				if (node.id.startsWith("assets") && event.dataTransfer.types.includes(assetsDragType)) {
					void browser.dropAssets(event, browser.getFolder(node));
				}
			}}
		>
			<span className="truncate" title={node.name}>
				{node.name}
			</span>
		</div>
	);
}
