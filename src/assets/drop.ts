import { paths, system } from "desktop-shell/page";
import type { EditorWindow } from "../editor/editor-window.ts";
import { showDropHint } from "../editor/edits/drop-hint.ts";
import type { Editor } from "../editor/main.tsx";
import { isGameRunning } from "../tools/activity.ts";
import { isAsset } from "./index.ts";
import { type AssetKind, type DropTarget, getAssetKind } from "./kind.ts";

/** While a game runs, nothing can be dropped. */
function isRefused(files: readonly string[]): boolean {
	const isRefused = files.length > 0 && isGameRunning();
	if (isRefused) {
		system.beep();
	}
	return isRefused;
}

/** Of a file that does nothing where it was dropped. */
function suggestDropTarget(path: string, kind: AssetKind | undefined): void {
	const name = `"${paths.basename(path)}"`;
	if (kind?.drop) {
		showDropHint(`Drop ${name} on the preview: there it comes into the scene.`);
	} else if (kind?.apply) {
		showDropHint(`Drop ${name} on an object.`);
	} else if (isAsset(path, "typescript")) {
		showDropHint('Drop scripts on "Scripts" in the inspector of their object.');
	} else if (isAsset(path, "json")) {
		showDropHint("Drop atlases on the inspector of a sprite manager or sprite map.");
	} else if (isAsset(path, "colorTable")) {
		showDropHint('Drop color tables on "Color Grading" in the inspector of the scene.');
	} else if (isAsset(path, "cinematic", "navmesh", "ragdoll")) {
		showDropHint(`${name} opens by a double click. In games, scripts use it.`);
	} else {
		showDropHint(`${name} can't be part of a scene.`);
	}
}

/** What files do to the object on which they are dropped, in the viewport and in the scene tree. */
export function applyAssets(editor: EditorWindow, object: unknown, files: readonly string[], { onEmptyArea = false } = {}): void {
	for (const path of isRefused(files) ? [] : files) {
		const kind = getAssetKind(path);
		if (kind?.apply && (!onEmptyArea || kind.isAppliedAnywhere)) {
			void kind.apply(editor, object, path);
		} else {
			suggestDropTarget(path, kind);
		}
	}
}

/** A model has its pictures already. They lie in its folder, and have come along because all of that was selected. */
function leaveOutPictures(files: readonly string[]): readonly string[] {
	const folders = files.filter((path) => isAsset(path, "model")).map((path) => paths.dirname(path));
	return files.filter((path) => !isAsset(path, "image", "bitmap") || !folders.some((folder) => paths.isInside(folder, path)));
}

/** Files come into the scene where they are dropped, or do something to the object there, else to the scene. */
export function dropAssets(editor: Editor, files: readonly string[], object: unknown, target: DropTarget): void {
	for (const path of isRefused(files) ? [] : leaveOutPictures(files)) {
		const kind = getAssetKind(path);
		if (kind?.drop) {
			void kind.drop(editor, path, target);
		} else if (kind?.apply) {
			void kind.apply(editor, object ?? editor.layout.preview.scene, path);
		} else {
			suggestDropTarget(path, kind);
		}
	}
}
