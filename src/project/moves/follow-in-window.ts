import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { type MovedAssets, onAssetsMovedObservable } from "../../tools/asset-broadcasts.ts";
import { FileInspectorObject } from "../../tools/assets/file-inspector-object.ts";
import { followMoves, followMovesInScene, type Moves } from "./follow.ts";

/** The moves for `followMoves`, with paths in the project and absolute ones, since live objects contain both. */
export function listMovedNames({ projectFolder, named }: Pick<MovedAssets, "projectFolder" | "named">): Moves {
	const inProject = (path: string) => paths.join(projectFolder, path);
	return new Map([...named, ...named.map(([oldPath, newPath]) => [inProject(oldPath), inProject(newPath)] as const)]);
}

/** The present path of a file or folder, which may have been moved with its parent folder. */
export function followPath<T extends string | null>(path: T, { moves }: MovedAssets): T {
	const move = path && moves.find(({ from }) => path === from || paths.isInside(from, path));
	return (move ? move.to + path.slice(move.from.length) : path) as T;
}

/** Updates all references in the window's scene, and the folder to which it is saved if that was moved. */
export async function followInWindow(editor: EditorWindow, news: MovedAssets): Promise<void> {
	const { preview, inspector, graph } = editor.layout;
	const names = listMovedNames(news);
	if (preview.scene) {
		followMovesInScene(preview.scene, names);
	}
	if (inspector.state.editedObject instanceof FileInspectorObject) {
		followMoves([inspector.state.editedObject], names);
	}
	onAssetsMovedObservable.notify(news);
	preview.loadedScenePath = followPath(preview.loadedScenePath, news);
	const lastOpenedScenePath = followPath(editor.state.lastOpenedScenePath, news);
	if (lastOpenedScenePath !== editor.state.lastOpenedScenePath) {
		await new Promise<void>((resolve) => editor.setState({ lastOpenedScenePath }, resolve));
	}
	void graph.refresh();
	inspector.refresh();
}
