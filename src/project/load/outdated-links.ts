import type { Scene } from "korvale";
import type { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";

/** Links that were out of the scene when theirs was saved or read. Undo and redo bring them back with what they showed before. */
const outdated = new WeakMap<Scene, Set<SceneLinkNode>>();

export function noteOutdated(link: SceneLinkNode): void {
	const scene = link.getScene();
	if (!link.isDisposed()) {
		outdated.set(scene, (outdated.get(scene) ?? new Set()).add(link));
	}
}

/** Those that are back, to be read anew. Each is told once. */
export function takeReturned(scene: Scene): SceneLinkNode[] {
	const waiting = outdated.get(scene);
	const returned = [...(waiting ?? [])].filter((link) => link._isInScene);
	for (const link of returned) {
		waiting!.delete(link); // it was in there
	}
	return returned;
}
