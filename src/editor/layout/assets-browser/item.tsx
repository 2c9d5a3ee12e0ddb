/*
 * Draws one file or folder with its thumbnail and name, and passes clicks, renaming and drops on
 * to the browser component. Drags start here, too: the paths travel as JSON under the editor's own
 * type, by which folders recognize them. The highlight during a drag is an attribute on the
 * element, outside of React's state.
 */
import { paths } from "desktop-shell/page";
import type { DragEvent, MouseEvent } from "react";
import { isPackage } from "../../../assets/index.ts";
import { getAssetKind } from "../../../assets/kind.ts";
import { FolderThumbnail } from "../../../assets/thumbnails/folder.tsx";
import { UnknownThumbnail } from "../../../assets/thumbnails/icons.tsx";
import { cn } from "../../../ui/class-names.ts";
import { RenameInput } from "../../../ui/rename-input.tsx";
import { assetsDragType } from "../../dragged.ts";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";
import { getDraggedAssets } from "./drag.ts";
import { dropOnFolder } from "./work/bring-in.tsx";

export interface AssetsBrowserItemProps {
	browser: EditorAssetsBrowser;
	path: string;
	/**
	 * Also true for packages, which are folders on disk.
	 */
	isFolder: boolean;
	isSelected: boolean;
	isRenaming: boolean;
}

/** One cell of the grid. The differences between kinds of files are in src/assets; the panel handles all gestures. */
export function AssetsBrowserItem({ browser, path, isFolder, isSelected, isRenaming }: AssetsBrowserItemProps) {
	const name = paths.basename(path);
	const kind = getAssetKind(path);
	// The kind's own thumbnail goes first, so a package can look different from a plain folder.
	const Thumbnail = kind?.Thumbnail ?? (isFolder ? FolderThumbnail : UnknownThumbnail);
	const isKnown = isFolder || kind?.Thumbnail !== undefined;
	// Looks at the types only, because the browser withholds the data itself until the drop.
	// Packages refuse drops although they are folders.
	const takesDrop = ({ dataTransfer: { types } }: DragEvent) =>
		isFolder && !isPackage(path) && (types.includes(assetsDragType) || types.includes("Files"));
	return (
		<div
			role="option"
			aria-selected={isSelected}
			aria-label={name}
			title={isRenaming ? undefined : name}
			tabIndex={-1}
			data-selectable-key={path}
			draggable={!isRenaming}
			className={cn(
				"relative flex size-24 flex-col rounded-lg p-1 outline-none transition-colors data-[drag-over]:bg-foreground/25",
				isSelected ? "bg-selected" : "hover:bg-accent",
				isRenaming && "z-10 scale-125 bg-popover shadow-layer",
			)}
			onPointerDown={() => isFolder && browser.readAhead(path)}
			onClick={(event) => {
				// Keeps the click from handlers further up, which would otherwise treat it as
				// theirs.
				event.stopPropagation();
				const { ctrlKey, metaKey, shiftKey } = event;
				browser.handleClick(path, { ctrlKey, metaKey, shiftKey });
			}}
			onDoubleClick={(event) => {
				// While the name is edited, a double click selects text in the input and must
				// neither open the file nor start over.
				if (!isRenaming) {
					isOnName(event) ? browser.startRenaming(path) : void browser.open(path, isFolder);
				}
			}}
			onDragStart={(event) => startDrag(browser, path, event)}
			onDragEnter={(event) => markDrag(event, takesDrop(event))}
			onDragLeave={(event) => markDrag(event, event.currentTarget.contains(event.relatedTarget as Node | null))}
			onDrop={(event) => {
				// The highlight goes even if the drop isn't taken.
				markDrag(event, false);
				// A drop that the cell refuses bubbles on to the area around the grid; one that it
				// takes must not, or it would be handled twice.
				if (takesDrop(event)) {
					event.preventDefault();
					event.stopPropagation();
					dropOnFolder(browser, event, path);
				}
			}}
		>
			<div className="pointer-events-none grid min-h-0 flex-1 grid-rows-[minmax(0,1fr)] overflow-hidden [&_button]:pointer-events-auto">
				<Thumbnail key={browser.getThumbnailKey(path)} editor={browser.props.editor} path={path} isFolder={isFolder} />
			</div>
			{isRenaming ? (
				<div className="flex shrink-0">
					<RenameInput name={name} isActive onEnd={(text) => void browser.endRenaming(text)} />
				</div>
			) : (
				// With Shift held, the browser drags nothing by its text.
				<span
					className={cn("pointer-events-none h-5 shrink-0 truncate text-center text-sm leading-5", !isKnown && "text-muted-foreground")}
				>
					{name}
				</span>
			)}
		</div>
	);
}

/**
 * Compares positions, since the name ignores pointer events and is never the target. This needs
 * the name to remain the last child of the cell: if it begins at 180, a double click at 185
 * renames and one at 170 opens.
 */
const isOnName = ({ currentTarget, clientY }: MouseEvent) => clientY >= currentTarget.lastElementChild!.getBoundingClientRect().top;

/** Changed by CSS alone, so that no cell is rendered while the pointer passes. */
function markDrag({ currentTarget }: DragEvent<HTMLElement>, isOver: boolean) {
	currentTarget.toggleAttribute("data-drag-over", isOver);
}

function startDrag(browser: EditorAssetsBrowser, path: string, event: DragEvent) {
	// Uses the selection from before the drag. If "b.png" is selected and "a.png" is dragged, only
	// "a.png" comes along.
	const dragged = getDraggedAssets(path, browser.state.selectedKeys);
	if (!browser.state.selectedKeys.includes(path)) {
		// With Ctrl or Cmd the cell joins the selection, otherwise it replaces it. A cell that is
		// already selected leaves it unchanged, so that several can be dragged together.
		if (event.ctrlKey || event.metaKey) {
			browser.addToSelectedFiles(path);
		} else {
			browser.setState({ selectedKeys: [path] });
		}
	}
	event.dataTransfer.setData(assetsDragType, JSON.stringify(dragged));
}
