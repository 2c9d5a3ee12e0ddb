import type { AssetContainer, Mesh, Node } from "korvale";
import type { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { isAbstractMesh } from "../../tools/guards/nodes.ts";
import { NodeDependencies } from "../../tools/node/dependencies.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { findLeftOut } from "../export/left-out.ts";

/** Removes objects that the linked scene excludes from its game: they aren't shown in other scenes, either. */
export function dropLeftOut(link: SceneLinkNode, content: AssetContainer): void {
	const { isLeftOut, isUnseen } = findLeftOut(content);
	for (const mesh of content.meshes.filter(isUnseen)) {
		for (const instance of (mesh as Mesh).instances) {
			const { checkCollisions } = instance;
			instance.checkCollisions = checkCollisions; // as its source, which collides no more
		}
		mesh.isVisible = mesh.isPickable = mesh.checkCollisions = false;
		mesh.parent = link; // its parent may be removed
	}
	const nodes: Node[] = [...content.transformNodes, ...content.meshes, ...content.lights, ...content.cameras];
	// Children that the scene tree doesn't show are the editor's own, and are removed with their parent.
	const dropped = new Set(nodes.filter((node) => isNodeVisibleInGraph(node) && isLeftOut(node)));
	const others = [
		...content.particleSystems.filter((system) => isLeftOut(system) && !system.isNodeGenerated),
		...content.animationGroups.filter(({ doNotSerialize }) => doNotSerialize),
	];
	const belongings = dropped.size > 0 ? new NodeDependencies(dropped, [...dropped].filter(isAbstractMesh)) : null; // looks through the whole scene
	for (const object of [...dropped, ...others]) {
		object.dispose();
	}
	belongings?.dispose(link.getScene());
}
