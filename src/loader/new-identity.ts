import type { AssetContainer, BaseTexture, Material, Node } from "korvale";
import { followObjects } from "../kinds/named-objects.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { configureImportedMaterial, configureImportedNodeIds } from "../tools/node/imported.ts";
import { UniqueNumber } from "../tools/tools.ts";

/** Which numbers materials had in the files from which they came. */
export const numbersInFiles = new WeakMap<Material, number>();

/**
 * Everything that a file contains gets new ids: the same file may be imported again, and two objects with the same id would be
 * saved to the same file of the scene folder.
 */
export function giveOwnIdentity(loaded: AssetContainer): void {
	const { meshes, transformNodes, lights, cameras, skeletons, morphTargetManagers, particleSystems, spriteManagers } = loaded;
	const scripted = [...meshes, ...transformNodes, ...lights, ...cameras, ...particleSystems];
	const byOldId = new Map(scripted.map((object) => [object.id, object]));
	const nodes = [...meshes, ...transformNodes, ...lights, ...cameras];
	// In the order of the tree: after reopening, that follows from the numbers.
	const inTree = nodes.filter(({ parent }) => !parent).flatMap((root) => [root, ...root.getDescendants()]);
	for (const node of new Set<Node>([...inTree, ...nodes, ...skeletons.flatMap(({ bones }) => bones)])) {
		configureImportedNodeIds(node);
	}
	for (const object of [...skeletons, ...loaded.geometries, ...loaded.animationGroups, ...particleSystems]) {
		giveNewIds(object);
	}
	for (const material of [...loaded.materials, ...loaded.multiMaterials] as Material[]) {
		numbersInFiles.set(material, material.uniqueId);
		configureImportedMaterial(material);
	}
	const numbered: { uniqueId: number }[] = [...(loaded.textures as BaseTexture[]), ...morphTargetManagers, ...spriteManagers];
	for (const object of [...numbered, ...spriteManagers.flatMap(({ sprites }) => sprites)]) {
		object.uniqueId = UniqueNumber.Get();
	}
	const prefixed = new Set<object>();
	for (const { name, morphTargetManager } of meshes) {
		for (let index = 0; index < (morphTargetManager?.numTargets ?? 0); index++) {
			const target = morphTargetManager!.getTarget(index); // there are some
			if (!prefixed.has(target)) {
				prefixed.add(giveNewIds(target));
				target.name = `${name}_${target.name}`;
			}
		}
	}
	const names = new Map([...byOldId].map(([id, object]) => [id, object.id]));
	followObjects([...scripted, ...loaded.materials, ...spriteManagers.flatMap(({ sprites }) => sprites)], names);
}
