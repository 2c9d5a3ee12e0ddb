/*
 * Wraps the grid in a context menu whose content depends on where the right click landed. The
 * click is first resolved to a path and, if necessary, to a new selection; then either the entries
 * of that asset or those of the browsed folder are rendered. Copy and Remove work on the browser's
 * selection rather than on the clicked path, so the selection has to be settled before the menu
 * shows. Renaming waits until the menu has closed.
 */
import { paths, system } from "desktop-shell/page";
import { FolderPlus, Plus, RefreshCw, X } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { getAssetKind } from "../../../assets/kind.ts";
import { getMenuKeys, isDarwin } from "../../../tools/os.ts";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../../ui/context-menu.tsx";
import { type MenuEntry, MenuGroups } from "../../../ui/menu-groups.tsx";
import { tellFailure } from "../../tell-failure.ts";
import { getAddGroups } from "./add-menu.ts";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";
import { createDirectory } from "./work/create-directory.ts";
import { pasteFiles } from "./work/paste.ts";
import { removeSelected } from "./work/remove.ts";

interface Clicked {
	path: string;
	isFolder: boolean;
}

/** The right-click menu of the grid: that of a cell, or of the folder where no cell is. */
export function AssetsContextMenu({ browser, children }: { browser: EditorAssetsBrowser; children: ReactNode }) {
	const [clicked, setClicked] = useState<Clicked>();
	/** A menu that is still open would take the focus from the text field. */
	const renamed = useRef<string>(null);
	const report = (error: unknown) => tellFailure(browser.props.editor, error);
	return (
		<ContextMenu>
			<ContextMenuTrigger
				asChild
				onContextMenu={(event) => {
					// The target may be a picture or text inside a cell, so the search goes
					// upwards. Between the cells it finds nothing, which leads to the folder's
					// menu.
					const cell = (event.target as Element).closest<HTMLElement>("[data-selectable-key]");
					// The menu key means what is selected.
					const isByKey = event.button < 0;
					// The last key is the one that was selected most recently. Without a selection
					// the path is undefined, and the folder's menu opens.
					const path = isByKey ? browser.state.selectedKeys.at(-1) : cell?.dataset["selectableKey"];
					// A right click within the selection keeps it, so that Copy and Remove still
					// apply to all of it. Elsewhere it selects like a normal click, modifier keys
					// included.
					if (path && !browser.state.selectedKeys.includes(path)) {
						browser.handleClick(path, getMenuKeys(event));
					}
					setClicked(path ? { path, isFolder: browser.isFolder(path) } : undefined);
				}}
			>
				{children}
			</ContextMenuTrigger>
			<ContextMenuContent
				className="w-56"
				onClick={(event: { stopPropagation(): void }) => event.stopPropagation()}
				onCloseAutoFocus={(event: Event) => {
					// Otherwise the menu would put the focus back itself and compete with the two
					// cases below.
					event.preventDefault();
					if (renamed.current) {
						browser.startRenaming(renamed.current);
						// Cleared, or the next menu to close would start renaming this file again.
						renamed.current = null;
					} else if (document.activeElement === document.body) {
						// Only when nothing else holds the focus: a dialog that an entry has
						// opened must keep it.
						browser.focusGrid();
					}
				}}
			>
				{clicked ? (
					<AssetEntries key={clicked.path} browser={browser} {...clicked} onRename={() => void (renamed.current = clicked.path)} />
				) : (
					<MenuGroups groups={getFolderGroups(browser)} report={report} />
				)}
			</ContextMenuContent>
		</ContextMenu>
	);
}

function getFolderGroups(browser: EditorAssetsBrowser): MenuEntry[][] {
	const add = getAddGroups(browser);
	return [
		[{ text: "Refresh", icon: RefreshCw, run: () => browser.refreshFolder() }],
		[{ text: "Paste", isDisabled: browser.copiedFiles.length === 0, run: () => pasteFiles(browser) }],
		add.length > 0 ? [{ text: "Add", icon: Plus, groups: add }] : [],
		[{ text: "Create Directory", icon: FolderPlus, run: () => createDirectory(browser) }],
	];
}

/**
 * The fixed entries show at once; those of the asset's kind join them when getMenu has resolved.
 */
function AssetEntries({ browser, path, isFolder, onRename }: Clicked & { browser: EditorAssetsBrowser; onRename(): void }) {
	const { editor } = browser.props;
	const [own, setOwn] = useState<MenuEntry[][]>([]);
	useEffect(() => {
		let isOpen = true;
		// Some kinds must read their file first.
		Promise.resolve(getAssetKind(path)?.getMenu?.({ editor, path, isFolder })).then(
			(groups) => isOpen && groups && setOwn(groups),
			(error) => browser.report(`The menu of "${path}" is not complete`, error),
		);
		// A slow getMenu may resolve after the menu has closed or moved on to another asset; its
		// result is then dropped.
		return () => {
			isOpen = false;
		};
	}, [browser, editor, path, isFolder]);
	return (
		<MenuGroups
			report={(error) => tellFailure(editor, error, `"${paths.basename(path)}": `)}
			groups={[
				[{ text: `Show in ${isDarwin() ? "Finder" : "Explorer"}`, run: () => system.showItem(path) }],
				...own,
				[{ text: "Copy", run: () => browser.copySelectedFiles() }],
				[{ text: "Rename...", run: onRename }],
				[{ text: "Remove", icon: X, isDestructive: true, run: () => removeSelected(browser) }],
			]}
		/>
	);
}
