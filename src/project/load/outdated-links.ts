import type { Scene } from "korvale";
import type { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";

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
