import type { Vector3 } from "korvale";
import type { ComponentType } from "react";
import type { EditorWindow } from "../editor/editor-window.ts";
import type { Editor } from "../editor/main.tsx";
import type { FileInspectorObject } from "../tools/assets/file-inspector-object.ts";
import type { EditorWindowName } from "../tools/editor-windows.ts";
import type { MenuEntry } from "../ui/menu-groups.tsx";
import { findAssetName } from "./index.ts";

/** One file or folder, as its cell knows it. */
export interface AssetProps {
	editor: Editor;
	/** Absolute, with "/" separators. */
	path: string;
	isFolder: boolean;
}

/** Windows that edit one file. */
export type AssetWindowName = Exclude<EditorWindowName, "scene">;

export interface AssetEditorProps {
	editor: Editor;
	absolutePath: string;
	/** The id of its tab in the layout. */
	tab: string;
}

/** A file has one tab: opened again, it comes to the front. */
export interface AssetTab {
	title: string;
	/** The tab joins that panel; without it, the one in use. */
	neighborId?: string;
	/** The editor's module, which is only read when somebody opens such a file. */
	load(): Promise<{ default: ComponentType<AssetEditorProps> }>;
}

/** A line of the "Add" menus; with `entries` a submenu. */
export type AssetCreation = { text: string; isDisabled?: boolean } & (
	| { entries: readonly AssetCreation[] }
	/** Writes one into a folder of the project. */
	| { make(editor: Editor, folder: string): Promise<unknown> }
);

/** The same object for all files that are dropped together: they are one undo step. */
export interface DropTarget {
	/** Null: nothing was hit. */
	point: Vector3 | null;
	/** The converter service reads the file, if it can. */
	isRemote: boolean;
}

/** How the open scene follows files that have changed on the disk. */
export interface AssetReload {
	/** Names the kind towards agents, and in messages to other windows. */
	type: string;
	/** Updates all that was made from the file, and returns how many objects that were. */
	fromFile(editor: EditorWindow, path: string): number | Promise<number>;
	/** The same after another window has saved such an asset, with the data that the window has sent. */
	fromNews?(editor: EditorWindow, data: never): unknown;
}

/** All that is peculiar to one kind of asset, beside what index.ts says of its files. */
export interface AssetKind {
	/** How new ones are made, in groups. */
	create?: readonly (readonly AssetCreation[])[];
	/** The folder at the top of a project below which they are made; "assets" when absent. */
	home?: "src";
	/** New ones are only offered with the experimental features. */
	isExperimental?: true;
	/** Adds the asset to the scene where it is dropped on the viewport. */
	drop?(editor: Editor, path: string, target: DropTarget): unknown;
	/**
	 * Applies the asset to the object on which it is dropped, in the viewport or in the scene tree. It must check itself whether
	 * it accepts the object. Dropped on no object, it gets the scene.
	 */
	apply?(editor: EditorWindow, object: unknown, path: string): unknown;
	/** It can also be dropped on the empty area below the rows of the scene tree. */
	isAppliedAnywhere?: true;
	reload?: AssetReload;
	/**
	 * What the cell shows above the name, in a square of 120 pixels; without it, a plain icon. It is mounted only while the cell
	 * is in view, so stop reading files when it unmounts.
	 */
	Thumbnail?: ComponentType<AssetProps>;
	/** Its own lines of the context menu. The right click has made the asset part of the browser's `selectedKeys`. */
	getMenu?(asset: AssetProps): MenuEntry[][] | Promise<MenuEntry[][]>;
	/** What the inspector shows of a file. `inspectFile` opens it there. */
	Preview?: ComponentType<{ object: FileInspectorObject }>;
	/** What a double click does. Errors go to the console. */
	open?: { window: AssetWindowName } | { tab: AssetTab } | ((editor: Editor, path: string) => unknown);
}

// Each file beside this one exports its kind under the name that it has in index.ts. They are looked up lazily, since some of
// these files import what needs this lookup.
const modules = import.meta.glob<Record<string, AssetKind>>(["./*.tsx", "!./*.test.tsx"], { eager: true });
const added = new Map<string, AssetKind>();

/** For kinds that come from elsewhere. */
export const addAssetKind = (name: string, kind: AssetKind): unknown => added.set(name, kind);

export function getKindOfName(name: string): AssetKind | undefined {
	const module = Object.values(modules).find((module) => name in module);
	return module ? module[name] : added.get(name);
}

export function getAssetKind(path: string): AssetKind | undefined {
	const name = findAssetName(path);
	return name === undefined ? undefined : getKindOfName(name);
}
