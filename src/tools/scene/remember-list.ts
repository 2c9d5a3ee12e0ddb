import type { Scene } from "korvale";

/**
 * For lists that the viewport asks for in each frame: a scene is only searched again when nodes were added, removed or moved in its
 * tree. Most scenes have thousands of nodes, and few of such a kind.
 */
export function rememberList<T>(list: (scene: Scene) => readonly T[]): (scene: Scene) => readonly T[] {
	const known = new WeakMap<Scene, { treeVersion: number; objects: readonly T[] }>();
	return (scene) => {
		const treeVersion = scene._treeChanges.end;
		let found = known.get(scene);
		if (found?.treeVersion !== treeVersion) {
			found = { treeVersion, objects: list(scene) };
			known.set(scene, found);
		}
		return found.objects;
	};
}
