import { system } from "desktop-shell/page";
import type { EditorWindow } from "../editor/editor-window.ts";
import type { Editor } from "../editor/main.tsx";
import { isUndoRedoEnabled } from "../tools/undoredo.ts";
import { type AssetPlace, getAssetKind } from "./kind.ts";

/** While a game runs, nothing can be dropped. */
function isRefused(files: readonly string[]): boolean {
	const isRefused = files.length > 0 && !isUndoRedoEnabled();
	if (isRefused) {
		system.beep();
	}
	return isRefused;
}

/** What files do to the object on which they are dropped, in the viewport and in the scene tree. Others do nothing. */
export function applyAssets(editor: EditorWindow, object: unknown, files: readonly string[], { onEmptyArea = false } = {}): void {
	for (const path of isRefused(files) ? [] : files) {
		const kind = getAssetKind(path);
		if (!onEmptyArea || kind?.isAppliedAnywhere) {
			void kind?.apply?.(editor, object, path);
		}
	}
}

/** Files come into the scene where they are dropped, or do something to the object there, else to the scene. */
export function dropAssets(editor: Editor, files: readonly string[], object: unknown, place: AssetPlace): void {
	for (const path of isRefused(files) ? [] : files) {
		const kind = getAssetKind(path);
		void (kind?.drop ? kind.drop(editor, path, place) : kind?.apply?.(editor, object ?? editor.layout.preview.scene, path));
	}
}
