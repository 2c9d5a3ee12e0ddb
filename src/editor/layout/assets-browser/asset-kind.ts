import type { ComponentType } from "react";
import type { MenuEntry } from "../../../ui/menu-groups.tsx";
import type { Editor } from "../../main.tsx";

/** One file or folder, as its cell knows it. */
export interface AssetProps {
	editor: Editor;
	/** Absolute, with "/" separators. */
	path: string;
	isFolder: boolean;
}

/**
 * A kind of asset: all that the browser does differently for files with certain endings. To add one, put a file into
 * kinds/ and name it in asset-kinds.tsx; nothing else knows extensions.
 */
export interface AssetKind {
	/** In lower case, with their dots. */
	extensions: readonly string[];
	/** Folders with this ending are one thing to the user: a single cell, that nobody browses. */
	isPackage?: boolean;
	/**
	 * What the cell shows above the name, in a square of 120 pixels. Made when the cell comes into view and taken away when it
	 * leaves: whoever reads files for it stops then.
	 */
	Picture: ComponentType<AssetProps>;
	/** Its own lines of the context menu. The right click has made the asset part of the browser's `selectedKeys`. */
	getMenu?(asset: AssetProps): MenuEntry[][] | Promise<MenuEntry[][]>;
	/** Double click. Whatever it throws stands on the console. */
	open?(editor: Editor, path: string): unknown;
}
