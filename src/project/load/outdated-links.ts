import type { FileInfo } from "desktop-shell/page";
import type { AssetContainer, Scene } from "korvale";
import type { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { compareFileInfo } from "../external-changes.ts";
import { standingFiles } from "../scene-folder.ts";

type Listing = ReadonlyMap<string, FileInfo>;

/** Sizes and dates of the files of linked scenes when they were read. */
const readFrom = new WeakMap<AssetContainer, Listing>();

export const noteFilesOfLink = (content: AssetContainer, listing: Listing): unknown => readFrom.set(content, listing);

/** Whether the files of a linked scene have changed since they were read. */
export function isBehindFiles({ content }: SceneLinkNode, present: Listing): boolean {
	const before = content && readFrom.get(content);
	const { rewritten, added, gone } = before ? compareFileInfo(before, present) : { rewritten: [], added: [], gone: [] };
	return [...rewritten, ...added, ...gone].some((name) => !standingFiles.has(name));
}

/** Links that were removed from the scene when their linked scene changed. An undo or redo would bring them back with their old content. */
const outdated = new WeakMap<Scene, Set<SceneLinkNode>>();

export function noteOutdated(link: SceneLinkNode): void {
	const scene = link.getScene();
	if (!link.isDisposed()) {
		outdated.set(scene, (outdated.get(scene) ?? new Set()).add(link));
	}
}

/** Links that have come back and must be read again. Each is returned once. */
export function takeReturned(scene: Scene): SceneLinkNode[] {
	const waiting = outdated.get(scene);
	const returned = [...(waiting ?? [])].filter((link) => link._isInScene);
	for (const link of returned) {
		waiting!.delete(link); // it is there, or nothing has returned
	}
	return returned;
}
