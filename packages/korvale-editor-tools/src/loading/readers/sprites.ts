/*
 * Creates a sprite manager for each node record that has one. An observer compares the node with
 * the scene's list before each render, and both observer and manager end with the node.
 */
import type { PlainRecord } from "korvale";
import { readSpriteManager } from "../../sprites.ts";
import { type ExportedScene, findNew } from "./exported-scene.ts";

/** Sprites are in the record of their node, and visible while that is enabled. */
export function readSprites(exported: ExportedScene): void {
	const { scene, record, rootUrl } = exported;
	const holders = ((record.transformNodes ?? []) as PlainRecord[]).filter(({ isSpriteManager }) => isSpriteManager);
	for (const stored of holders) {
		const node = findNew(scene.transformNodes, stored.id, exported);
		const manager = node && readSpriteManager(stored, scene, rootUrl);
		if (manager) {
			const observer = scene.onBeforeRenderObservable.add(() => {
				const isShown = node.isEnabled();
				// Acts only on a change: a disabled node whose manager is still listed gives false
				// and true, so the manager is removed.
				if (isShown !== scene.spriteManagers.includes(manager)) {
					isShown ? scene.addSpriteManager(manager) : scene.removeSpriteManager(manager);
				}
			});
			node.onDisposeObservable.addOnce(() => {
				// Otherwise the observer could add the disposed manager to the scene again.
				scene.onBeforeRenderObservable.remove(observer);
				manager.dispose();
			});
		}
	}
}
