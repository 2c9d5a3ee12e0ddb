import { type ListName, type ObjectLists, type PlainRecord, type Scene, Tools } from "korvale";
import { UnreadMaterial } from "../kinds/mesh/unread-material.ts";
import { followObjects } from "../kinds/named-objects.ts";
import type { SceneLinkNode } from "../kinds/scene-link/scene-link-node.ts";
import { digestText } from "../tools/digest.ts";
import { getAllLights } from "../tools/light/cluster.ts";
import { isLinked } from "../tools/scene/contents.ts";
import { UniqueNumber } from "../tools/tools.ts";

interface Identified {
	id: string;
	uniqueId: number;
	metadata?: PlainRecord | null;
}

/**
 * Files are named after ids, and parents and materials are found by their numbers. Where two objects have the same, as
 * after the file of one was copied by hand, the later one gets a new one: otherwise it would take the other's place.
 */
export function separateIdentities(scene: Scene): void {
	// Linked objects have got theirs when they came.
	const own = <T extends object>(list: readonly T[]) => list.filter((object) => !isLinked(object));
	const [meshes, transformNodes, lights, cameras] = [own(scene.meshes), own(scene.transformNodes), own(scene.lights), own(scene.cameras)];
	const [geometries, skeletons] = [own(scene.geometries), own(scene.skeletons)];
	for (const kind of [meshes, transformNodes, lights, cameras, geometries, skeletons]) {
		separate("id", kind);
	}
	separate("uniqueId", meshes, transformNodes, lights, cameras);
	const materials = own([...scene.materials, ...scene.multiMaterials]);
	separate(
		"uniqueId",
		materials.filter((material) => !(material instanceof UnreadMaterial)),
	);
}

function separate(key: "id" | "uniqueId", ...lists: readonly Identified[][]): void {
	const taken = new Set<string | number>();
	for (const object of lists.flat()) {
		if (taken.has(object[key])) {
			Object.assign(object, key === "id" ? { id: Tools.RandomId() } : { uniqueId: UniqueNumber.Get() });
		}
		taken.add(object[key]);
	}
}

/** Objects that are found by their ids, in the scene and in its game. */
const identifiedLists = [
	"transformNodes",
	"meshes",
	"lights",
	"cameras",
	"geometries",
	"materials",
	"multiMaterials",
	"skeletons",
	"morphTargetManagers",
	"particleSystems",
] as const satisfies ListName[];

/** With the bones and shapes that animations move. */
function listIdentified(lists: ObjectLists): Identified[] {
	const bones = lists.skeletons.flatMap((skeleton) => skeleton.bones);
	const shapes = lists.morphTargetManagers.flatMap((manager) =>
		Array.from({ length: manager.numTargets }, (_, index) => manager.getTarget(index)),
	);
	return [...identifiedLists.flatMap((name) => lists[name] as unknown as Identified[]), ...bones, ...shapes]; // all of these have both
}

/** Sums of two such numbers are exact. */
const numberRange = 2 ** 52;

/**
 * One scene can be linked many times, and into itself. Each copy gets identities of its own, so that no object is taken for
 * its twin; scripts go on naming the objects of their own copy. They are the same at each load: the game's files, which are
 * named after them, stay as they are.
 */
export function separateLinkedIdentities(scene: Scene, link: SceneLinkNode, content: ObjectLists): void {
	const own = new Set(listIdentified(content));
	const others = [...listIdentified(scene), ...getAllLights(scene)].filter((object) => !own.has(object));
	const ids = new Set(others.map(({ id }) => id));
	const numbers = new Set(others.map(({ uniqueId }) => uniqueId));
	const shift = digestText(link.id) % numberRange;
	const ending = `-${shift.toString(36)}`;
	const renamed = new Map<unknown, string>();
	for (const object of own) {
		// Managers of shapes have a number only.
		if (object.id && ids.has(object.id)) {
			const { id } = object;
			while (ids.has(object.id)) {
				object.id += ending;
			}
			renamed.set(id, object.id);
		}
		while (numbers.has(object.uniqueId)) {
			object.uniqueId = (object.uniqueId + shift) % numberRange;
		}
	}
	followObjects([...own, ...content.spriteManagers.flatMap(({ sprites }) => sprites)], renamed);
}
