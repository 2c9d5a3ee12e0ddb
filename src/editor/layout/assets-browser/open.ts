import { paths } from "desktop-shell/page";
import { FileInspectorObject } from "../../../tools/assets/file-inspector-object.ts";
import { getProjectAssetsRootUrl } from "../../../tools/project-configuration.ts";
import type { Editor } from "../../main.tsx";
import { sendToMainProcess } from "../../messages.ts";

// What a double click can do with files of several kinds.

export function inspectFile(editor: Editor, path: string): void {
	editor.layout.inspector.setEditedObject(new FileInspectorObject(path));
}

const getWindow = (name: string) => `build/src/editor/windows/${name}`;

/** One of the windows for node graphs, which find what a graph uses from the project's folder. */
export const openInWindow = (name: "nme" | "npe") => (_: Editor, filePath: string) =>
	sendToMainProcess("main:open-window", getWindow(name), { filePath, rootUrl: getProjectAssetsRootUrl() ?? undefined });

export function openGuiEditor({ state }: Editor, filePath: string): void {
	if (state.projectPath) {
		sendToMainProcess("main:open-window", getWindow("ge"), { filePath, projectPath: paths.dirname(state.projectPath) });
	}
}

/** A second editor on this scene alone. */
export function openSceneWindow({ state, path: appPath }: Editor, scenePath: string): void {
	sendToMainProcess("main:open-window", getWindow("scene"), { appPath, scenePath, projectPath: state.projectPath });
}
