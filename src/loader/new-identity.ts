import type { AssetContainer, BaseTexture, Material, PlainRecord } from "korvale";
import { isRecord } from "../kinds/files/unread-values.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { configureImportedMaterial, configureImportedNodeIds } from "../tools/node/imported.ts";
import { UniqueNumber } from "../tools/tools.ts";

/**
 * All that a file has brought gets an identity of its own: the same file may come again, and two objects of one identity
 * would want one file of the scene folder.
 */
export function giveOwnIdentity(loaded: AssetContainer): void {
	const { meshes, transformNodes, lights, cameras, skeletons, morphTargetManagers, particleSystems, spriteManagers } = loaded;
	const scripted = [...meshes, ...transformNodes, ...lights, ...cameras, ...particleSystems];
	const former = new Map(scripted.map((object) => [object.id, object]));
	for (const node of [...meshes, ...transformNodes, ...lights, ...cameras, ...skeletons.flatMap(({ bones }) => bones)]) {
		configureImportedNodeIds(node);
	}
	for (const object of [...skeletons, ...loaded.geometries, ...loaded.animationGroups, ...particleSystems]) {
		giveNewIds(object);
	}
	for (const material of [...loaded.materials, ...loaded.multiMaterials] as Material[]) {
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
	for (const { metadata } of scripted) {
		followObjects(metadata, former);
	}
}

/** Scripts name the objects that they work with by id: those that came along are meant, not the ones of a former import. */
function followObjects(metadata: PlainRecord | null, former: ReadonlyMap<unknown, { id: string }>): void {
	const scripts: unknown[] = Array.isArray(metadata?.scripts) ? metadata.scripts : [];
	for (const value of scripts.filter(isRecord).flatMap(({ values }) => (isRecord(values) ? Object.values(values) : []))) {
		if (isRecord(value) && value.type === "entity") {
			value.value = former.get(value.value)?.id ?? value.value;
		}
	}
}
