import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { listLinks, type SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { isSceneLinkNode } from "../../tools/guards/scene.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { reasonOf } from "../../tools/reason.ts";
import { listUndone } from "../../tools/scene/contents.ts";
import { onEditedObservable } from "../../tools/undoredo.ts";
import { followLinks } from "../load/follow-links.ts";
import { LinkedReads } from "../load/linked-reads.ts";
import { isBehindFiles, noteOutdated, takeReturned } from "../load/outdated-links.ts";
import { getChain, isMissing, showScene } from "../load/scene-link.ts";
import { SceneClosedError } from "../load/scene-reader.ts";
import { hasScene, listSceneFiles } from "../scene-folder.ts";

const running = new Set<Promise<void>>();

/** Reads a scene that was saved in another window again, for all links to it. */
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
	// Links that would make a circle are never read.
	const isRefused = (link: SceneLinkNode) => !link.content && getChain(editor, link).includes(name);
	const links = listLinks(scene).filter((link) => link.relativePath === name && !isRefused(link));
	await readAnew(editor, links);
	return links.length;
}

/** Shows linked scenes that were missing when they were to be read, and have come back since: from the trash, or by a pull. */
export async function showReturnedScenes(editor: EditorWindow): Promise<void> {
	const { scene } = editor.layout.preview;
	const projectFolder = projectConfiguration.path && paths.dirname(projectConfiguration.path);
	const links = scene && projectFolder ? listLinks(scene).filter(isMissing) : [];
	const areThere = await Promise.all(links.map(({ relativePath }) => hasScene(paths.join(projectFolder!, relativePath!)))); // it was looked for there
	const returned = links.filter((_, index) => areThere[index]);
	if (returned.length > 0) {
		await readAnew(editor, returned);
		onEditedObservable.notify({ isShown: false, isFromElsewhere: true });
	}
}

/** Checks which linked scenes were changed, for instance by a pull, and reads these again. */
export async function reloadChangedLinks(editor: EditorWindow): Promise<number> {
	const { scene } = editor.layout.preview;
	const projectFile = projectConfiguration.path;
	const names = scene && projectFile ? new Set(listLinks(scene).map(({ relativePath }) => relativePath ?? "")) : [];
	let count = 0;
	for (const name of names) {
		const scenePath = paths.join(paths.dirname(projectFile!), name); // names are only collected in a project
		const present = await listSceneFiles(scenePath).catch(() => new Map());
		// The reload of another scene may have updated or removed the link meanwhile. A scene without files was deleted, so its
		// last version stays visible.
		if (present.has("config.json") && listLinks(scene!).some((link) => link.relativePath === name && isBehindFiles(link, present))) {
			count += await reloadSceneLinks(editor, scenePath);
		}
	}
	return count;
}

/** Updates links that an undo has restored with outdated content. Resolves when no link is being read any more, for saves and exports. */
export async function completeLinks(editor: EditorWindow): Promise<void> {
	const returned = takeReturned(editor.layout.preview.scene!);
	if (returned.length > 0) {
		void readAnew(editor, returned).then(() => onEditedObservable.notify({ isShown: false, isFromElsewhere: true }));
	}
	while (running.size > 0) {
		await Promise.all(running);
	}
}

/** Links that an undo or redo can restore, also as children of other nodes. */
function listRemovedLinks(): SceneLinkNode[] {
	return listUndone()
		.filter(isSceneLinkNode)
		.filter((link) => !link._isInScene && !link.isDisposed());
}

function readAnew(editor: EditorWindow, links: readonly SceneLinkNode[]): Promise<void> {
	const reading = readEach(editor, links).finally(() => running.delete(reading));
	running.add(reading);
	return reading;
}

async function readEach(editor: EditorWindow, links: readonly SceneLinkNode[]): Promise<void> {
	const reads = new LinkedReads();
	// A link can be removed while the ones before it are read.
	for (const link of links) {
		if (!link._isInScene) {
			noteOutdated(link);
			continue;
		}
		try {
			await showScene(editor, link, getChain(editor, link), reads);
		} catch (error) {
			if (!(error instanceof SceneClosedError)) {
				editor.layout.console.error(
					`"${link.relativePath}" was saved, but can't be read. "${link.name}" shows the version before: ${reasonOf(error)}`,
				);
			}
		}
	}
	const { scene } = editor.layout.preview;
	if (scene) {
		followLinks(scene);
	}
}
