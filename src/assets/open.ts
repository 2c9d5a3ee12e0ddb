import { paths } from "desktop-shell/page";
import { createElement } from "react";
import type { Editor } from "../editor/main.tsx";
import { followPath } from "../project/moves/follow-in-window.ts";
import { onAssetsMovedObservable } from "../tools/asset-broadcasts.ts";
import type { EditorWindows } from "../tools/editor-windows.ts";
import { getProjectAssetsRootUrl } from "../tools/project-configuration.ts";
import { openEditorWindow } from "../tools/window-messages.ts";
import { type AssetTab, type AssetWindowName, getAssetKind } from "./kind.ts";

/** What the page of a window is told of an asset. */
const optionsOf: { [K in AssetWindowName]: (filePath: string, root: string | null) => EditorWindows[K] | null } = {
	// Without the project's folder, its images can't be found.
	gui: (filePath, root) => (root ? { filePath, projectPath: paths.normalize(root) } : null),
	nodeMaterial: (filePath, root) => ({ filePath, rootUrl: root ?? undefined }),
	nodeParticleSystemSet: (filePath, root) => ({ filePath, rootUrl: root ?? undefined }),
};

export function openAssetWindow(name: AssetWindowName, path: string): void {
	const options = optionsOf[name](path, getProjectAssetsRootUrl());
	if (options) {
		openEditorWindow(name, options);
	}
}

/** Tabs by their ids, and the files that they edit. */
const tabs = new Map<string, string>();

onAssetsMovedObservable.add((moved) => {
	for (const [id, path] of tabs) {
		tabs.set(id, followPath(path, moved));
	}
});

/** Two editors of the same file would overwrite each other's work. */
async function openTab(editor: Editor, absolutePath: string, { load, ...tab }: AssetTab): Promise<void> {
	const { default: AssetEditor } = await load();
	for (const [id, path] of tabs) {
		if (!editor.layout.hasTab(id)) {
			tabs.delete(id);
		} else if (path === absolutePath) {
			editor.layout.showPanel(id);
			return;
		}
	}
	const id = crypto.randomUUID();
	tabs.set(id, absolutePath);
	const options = { ...tab, id, enableClose: true, setAsActiveTab: true };
	editor.layout.addLayoutTab(createElement(AssetEditor, { editor, absolutePath, tab: id }), options);
	requestAnimationFrame(() => editor.layout.showPanel(id));
}

/** What a double click on an asset does. */
export async function openAsset(editor: Editor, path: string): Promise<void> {
	const open = getAssetKind(path)?.open;
	if (typeof open === "function") {
		await open(editor, path);
	} else if (open && "tab" in open) {
		await openTab(editor, path, open.tab);
	} else if (open) {
		openAssetWindow(open.window, path);
	}
}
