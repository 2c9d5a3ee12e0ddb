import { paths } from "desktop-shell/page";
import type { Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { listLinks, type SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { isNode } from "../../tools/guards/nodes.ts";
import { isSceneLinkNode } from "../../tools/guards/scene.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { reasonOf } from "../../tools/reason.ts";
import { onEditedObservable, stack } from "../../tools/undoredo.ts";
import { followLinks } from "../load/follow-links.ts";
import { getChain, showScene } from "../load/scene-link.ts";
import { SceneClosedError } from "../load/scene-reader.ts";

/** Links that were out of the scene when theirs was saved. Undo and redo bring them back with what they showed before. */
const outdated = new WeakMap<Scene, Set<SceneLinkNode>>();

function noteOutdated(link: SceneLinkNode): void {
	const scene = link.getScene();
	outdated.set(scene, (outdated.get(scene) ?? new Set()).add(link));
}

const running = new Set<Promise<void>>();

/** A scene was saved elsewhere: its links show the new version. */
export async function reloadSceneLinks(editor: EditorWindow, scenePath: string): Promise<number> {
	const { scene } = editor.layout.preview;
	const projectFile = projectConfiguration.path;
	if (!scene || !projectFile) {
		return 0;
	}
	const name = paths.relative(paths.dirname(projectFile), scenePath);
	listRemovedLinks()
		.filter(({ relativePath }) => relativePath === name)
		.forEach(noteOutdated);
	// A link that was refused when the scene was opened would be so again.
	const isRefused = (link: SceneLinkNode) => !link.content && getChain(editor, link).includes(name);
	const links = listLinks(scene).filter((link) => link.relativePath === name && !isRefused(link));
	await readAnew(editor, links);
	return links.length;
}

/** Reads the links anew that came back with something old. Whoever writes the scene, or a game of it, waits for all that is read. */
export async function completeLinks(editor: EditorWindow): Promise<void> {
	const waiting = outdated.get(editor.layout.preview.scene!);
	const returned = [...(waiting ?? [])].filter((link) => link._isInScene);
	for (const link of returned) {
		waiting!.delete(link); // it was in there
	}
	if (returned.length > 0) {
		void readAnew(editor, returned).then(() => onEditedObservable.notify({ isShown: false }));
	}
	while (running.size > 0) {
		await Promise.all(running);
	}
}

/** Those that the history can bring back, alone or with what they hang on. */
function listRemovedLinks(): SceneLinkNode[] {
	const touched = new Set(stack.flatMap(({ objects = [] }) => objects));
	const removed = [...touched].filter(isNode).filter((node) => !node._isInScene && !node.isDisposed());
	return removed.flatMap((node) => [node, ...node.getDescendants()]).filter(isSceneLinkNode);
}

function readAnew(editor: EditorWindow, links: readonly SceneLinkNode[]): Promise<void> {
	const reading = readEach(editor, links).finally(() => running.delete(reading));
	running.add(reading);
	return reading;
}

async function readEach(editor: EditorWindow, links: readonly SceneLinkNode[]): Promise<void> {
	// One may end with another that is read before it.
	for (const link of links) {
		try {
			if (link._isInScene) {
				await showScene(editor, link, getChain(editor, link));
			}
		} catch (error) {
			if (!(error instanceof SceneClosedError)) {
				editor.layout.console.error(
					`"${link.relativePath}" was saved, but can't be read. "${link.name}" shows the version before: ${reasonOf(error)}`,
				);
			}
		}
		if (!link._isInScene && !link.isDisposed()) {
			noteOutdated(link);
		}
	}
	const { scene } = editor.layout.preview;
	if (scene) {
		await followLinks(scene);
	}
}
