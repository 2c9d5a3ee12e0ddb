import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { FileInspectorObject } from "../../tools/assets/file-inspector-object.ts";
import { followMoves, followMovesInScene } from "./follow.ts";

/** What has moved, as windows tell each other. */
export interface MovedAssets {
	projectFolder: string;
	/** The file or folder itself, by absolute paths. */
	from: string;
	to: string;
	/** All that is named by its own path: old and new paths in the project. */
	moved: [oldPath: string, newPath: string][];
}

/** The window's scene names what has moved by its new paths, and is saved to where its own folder went. */
export async function followInWindow(editor: EditorWindow, { projectFolder, from, to, moved }: MovedAssets): Promise<void> {
	const { preview, inspector } = editor.layout;
	const inProject = (path: string) => paths.join(projectFolder, path);
	const absolute = moved.map(([oldPath, newPath]) => [inProject(oldPath), inProject(newPath)] as const);
	if (preview.scene) {
		followMovesInScene(preview.scene, new Map([...moved, ...absolute]));
	}
	if (inspector.state.editedObject instanceof FileInspectorObject) {
		followMoves([inspector.state.editedObject], new Map(absolute));
	}
	const follow = (path: string | null) => (path === from || (path && paths.isInside(from, path)) ? to + path.slice(from.length) : path);
	preview.loadedScenePath = follow(preview.loadedScenePath);
	const lastOpenedScenePath = follow(editor.state.lastOpenedScenePath);
	if (lastOpenedScenePath !== editor.state.lastOpenedScenePath) {
		await new Promise<void>((resolve) => editor.setState({ lastOpenedScenePath }, resolve));
	}
}
