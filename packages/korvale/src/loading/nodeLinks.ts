import type { Mesh } from "../meshes/index.ts";
import type { AssetContainer } from "../scene/assetContainer.ts";
import type { Node } from "../scene/node.ts";

/**
 * Sets the parents of nodes, to which their records refer by unique id or by id. If a parent isn't in the file, the reference is
 * kept on the node for the caller.
 */
export function linkParents(container: AssetContainer): void {
	const nodes: Node[] = [...container.transformNodes, ...container.meshes, ...container.lights, ...container.cameras];
	const byUniqueId = new Map<unknown, Node>();
	const byId = new Map<unknown, Node>();
	for (const node of nodes) {
		// If several nodes have the same id, the first one counts, as in the scene's own look-ups.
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
