import type { PlainRecord } from "korvale";
import type { ComponentType } from "react";
import type { Editor } from "../editor/main.tsx";

interface AssetEditorProps {
	editor: Editor;
	absolutePath: string;
}

/**
 * Editors that open in a tab of the layout. One joins with a line here, and its kind of asset can then be added and opened.
 * Until then such files only show in the grid.
 */
export interface AssetEditors {
	cinematic?: ComponentType<AssetEditorProps & { cinematic: PlainRecord }>;
	/** Calls `onClose` when its tab goes. */
	navmesh?: ComponentType<AssetEditorProps & { configuration: PlainRecord; onClose(): void }>;
	ragdoll?: ComponentType<AssetEditorProps & { data: PlainRecord }>;
}

export const assetEditors: AssetEditors = {};
