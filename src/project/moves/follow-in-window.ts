import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { FileInspectorObject } from "../../tools/assets/file-inspector-object.ts";
import { followMoves, followMovesInScene } from "./follow.ts";

/** What has moved, as windows tell each other. */
export interface MovedAssets {
	projectFolder: string;
	/** The files and folders themselves, by absolute paths. */
	moves: { from: string; to: string }[];
	/** All that is named by its own path: old and new paths in the project. */
	named: [oldPath: string, newPath: string][];
}

/** The window's scene names what has moved by its new paths, and is saved to where its own folder went. */
export async function followInWindow(editor: EditorWindow, { projectFolder, moves, named }: MovedAssets): Promise<void> {
	const { preview, inspector } = editor.layout;
	const inProject = (path: string) => paths.join(projectFolder, path);
	const absolute = named.map(([oldPath, newPath]) => [inProject(oldPath), inProject(newPath)] as const);
	if (preview.scene) {
		followMovesInScene(preview.scene, new Map([...named, ...absolute]));
	}
	if (inspector.state.editedObject instanceof FileInspectorObject) {
		followMoves([inspector.state.editedObject], new Map(absolute));
	}
	const follow = (path: string | null) => {
		const move = path && moves.find(({ from }) => path === from || paths.isInside(from, path));
		return move ? move.to + path.slice(move.from.length) : path;
	};
	preview.loadedScenePath = follow(preview.loadedScenePath);
	const lastOpenedScenePath = follow(editor.state.lastOpenedScenePath);
	if (lastOpenedScenePath !== editor.state.lastOpenedScenePath) {
		await new Promise<void>((resolve) => editor.setState({ lastOpenedScenePath }, resolve));
	}
}
