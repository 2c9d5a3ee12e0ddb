import { paths } from "desktop-shell/page";
import type { Node, Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import type { Breath } from "../../tools/breath.ts";
import type { assetsCache } from "../assets-cache.ts";
import type { SceneFiles } from "../scene-files.ts";
import type { LoadSceneProgressComponent } from "./progress.ts";
import type { SceneLoadResult } from "./result.ts";

/** What the loader hands to the reader of every kind. */
export interface SceneReaderOptions {
	projectPath: string;
	scenePath: string;
	relativeScenePath: string;
	loadResult: SceneLoadResult;
	progress: LoadSceneProgressComponent;
	/** What one file adds to the bar. */
	progressStep: number;
	assetsCache: typeof assetsCache;

	/** Remembers what was read, for the saves to come. */
	files: SceneFiles;
	/** Files that live on in objects, by their names in the scene folder. */
	claimed: Set<string>;
	/** Files that should have become objects and did not. As long as there are any, nothing unclaimed may be removed. */
	unread: Set<string>;
	/** Some file was damaged; the console says which. */
	hasFailures: boolean;
	/** Parents by their numbers; found when all kinds are read. */
	waitingParents: Map<Node, number>;
	breath: Breath;
}

export type SceneReader = (editor: EditorWindow, names: string[], scene: Scene, options: SceneReaderOptions) => Promise<void>;

/** Where textures and the like are looked up from. */
export const getRootUrl = ({ projectPath }: SceneReaderOptions) => `${projectPath}/`;

/** A file costs only itself: the others still load. */
export function reportFailedFile(editor: EditorWindow, kindWords: string, name: string, error: unknown, options: SceneReaderOptions): void {
	options.unread.add(name);
	options.hasFailures = true;
	editor.layout.console.error(
		`Failed to load ${kindWords} file "${paths.basename(name)}": ${error instanceof Error ? error.message : error}`,
	);
}

/** Parents are named by number: a child's file can be read before its parent's. */
export function awaitParent(node: Node, parentId: number | undefined, { waitingParents }: SceneReaderOptions): void {
	if (node.metadata) {
		delete node.metadata.parentId;
	}
	if (parentId !== undefined) {
		waitingParents.set(node, parentId);
	}
}
