import { type Scene, Tools } from "korvale";
import { UnreadMaterial } from "../kinds/mesh/unread-material.ts";
import { isLinked } from "../tools/scene/scene-link-node.ts";
import { UniqueNumber } from "../tools/tools.ts";

interface Identified {
	id: string;
	uniqueId: number;
}

/**
 * Files are named after ids, and parents and materials are found by their numbers. Where two objects have the same, as
 * after the file of one was copied by hand, the later one gets a new one: otherwise it would take the other's place.
 */
export function separateIdentities(scene: Scene): void {
	const { meshes, transformNodes, lights, cameras, geometries, skeletons } = scene;
	for (const kind of [meshes, transformNodes, lights, cameras, geometries, skeletons]) {
		separate("id", kind);
	}
	separate("uniqueId", meshes, transformNodes, lights, cameras);
	const materials = [...scene.materials, ...scene.multiMaterials];
	separate(
		"uniqueId",
		materials.filter((material) => !(material instanceof UnreadMaterial)),
	);
}

function separate(key: keyof Identified, ...lists: readonly Identified[][]): void {
	const taken = new Set<string | number>();
	// The scene's own objects keep theirs, wherever linked ones stand among them.
	const all = lists.flat();
	for (const object of [...all.filter((object) => !isLinked(object)), ...all.filter(isLinked)]) {
		if (taken.has(object[key])) {
			Object.assign(object, key === "id" ? { id: Tools.RandomId() } : { uniqueId: UniqueNumber.Get() });
		}
		taken.add(object[key]);
	}
}
