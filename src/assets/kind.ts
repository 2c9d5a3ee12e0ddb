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

export interface DropTarget {
	/** Null: nothing was hit. */
	point: Vector3 | null;
	/** The converter service reads the file, if it can. */
	isRemote: boolean;
}

/** How the open scene follows files that have changed on the disk. */
export interface AssetReload {
	/** Agents know the kind by it, and so do the messages of other windows. */
	type: string;
	/** Brings up to date what was made from the file, and returns how many objects that were. */
	fromFile(editor: EditorWindow, path: string): number | Promise<number>;
	/** The same after another window has saved one, with what that window tells of it. */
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
	/** It comes into the scene where it is dropped on the viewport. */
	drop?(editor: Editor, path: string, target: DropTarget): unknown;
	/**
	 * Does something to the object on which it is dropped, in the viewport or in the scene tree. It decides itself on which
	 * objects: the scene stands for what is no object.
	 */
	apply?(editor: EditorWindow, object: unknown, path: string): unknown;
	/** Below the rows of the scene tree it does that, too. */
	isAppliedAnywhere?: true;
	reload?: AssetReload;
	/**
	 * What the cell shows above the name, in a square of 120 pixels; without it, what any file shows. Made when the cell comes
	 * into view and taken away when it leaves: whoever reads files for it stops then.
	 */
	Thumbnail?: ComponentType<AssetProps>;
	/** Its own lines of the context menu. The right click has made the asset part of the browser's `selectedKeys`. */
	getMenu?(asset: AssetProps): MenuEntry[][] | Promise<MenuEntry[][]>;
	/** What the inspector shows of a file. `inspectFile` opens it there. */
	Preview?: ComponentType<{ object: FileInspectorObject }>;
	/** What a double click does. Whatever a function throws stands on the console. */
	open?: { window: AssetWindowName } | { tab: AssetTab } | ((editor: Editor, path: string) => unknown);
}

// Each export of a file beside this one is the kind of its name. They are looked up only when they are needed: some of these
// files import what looks up others.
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
