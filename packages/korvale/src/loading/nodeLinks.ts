import type { Mesh } from "../meshes/index.ts";
import type { AssetContainer } from "../scene/assetContainer.ts";
import type { Node } from "../scene/node.ts";

/**
 * Hangs nodes under the parents that their records named, by unique number or by id. Parents that the file doesn't hold
 * stay noted on the node, for whoever has them.
 */
export function linkParents(container: AssetContainer): void {
	const nodes: Node[] = [...container.transformNodes, ...container.meshes, ...container.lights, ...container.cameras];
	const byUniqueId = new Map<unknown, Node>();
	const byId = new Map<unknown, Node>();
	for (const node of nodes) {
		// The first of a number or id counts, as in the scene's own look-ups.
		if (!byUniqueId.has(node.uniqueId)) byUniqueId.set(node.uniqueId, node);
		if (!byId.has(node.id)) byId.set(node.id, node);
	}
	for (const node of nodes) {
		const waiting = node._waitingParentId;
		if (waiting === null) {
			continue;
		}
		let parent = byUniqueId.get(waiting) ?? byUniqueId.get(Number(waiting)) ?? byId.get(waiting) ?? null;
		if (parent && node._waitingParentInstanceIndex !== null) {
			parent = (parent as Mesh).instances?.[Number(node._waitingParentInstanceIndex)] ?? parent; // only meshes have instances
		}
		if (parent && parent !== node && !parent.isDescendantOf(node)) {
			node.parent = parent;
			node._waitingParentId = node._waitingParentInstanceIndex = null;
		}
	}
}
