import { type ListName, type ObjectLists, type PlainRecord, type Scene, Tools } from "korvale";
import { UnreadMaterial } from "../kinds/mesh/unread-material.ts";
import { followObjects } from "../kinds/named-objects.ts";
import type { SceneLinkNode } from "../kinds/scene-link/scene-link-node.ts";
import { getAllLights } from "../tools/light/cluster.ts";
import { listOwn, listOwnMaterials, listOwnNodes } from "../tools/scene/contents.ts";
import { getLinkShift, getObjectPath, numberRange, replaceId } from "../tools/scene/object-path.ts";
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
	for (const name of ["meshes", "transformNodes", "lights", "cameras", "geometries", "skeletons"] as const) {
		separate("id", listOwn(scene, name));
	}
	separate("uniqueId", listOwnNodes(scene));
	separate(
		"uniqueId",
		listOwnMaterials(scene).filter((material) => !(material instanceof UnreadMaterial)),
	);
}

function separate(key: "id" | "uniqueId", objects: readonly Identified[]): void {
	const taken = new Set<string | number>();
	for (const object of objects) {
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

/** What the objects behind one link are called here, by what they are called in their own files. */
interface GivenIdentities {
	ids: Map<string, string>;
	numbers: Map<number, number>;
}

/**
 * By the paths of links. A link that is read again finds in here what its objects were called before. So nobody else can take
 * that, not even while the link is removed: an undo may bring it back.
 */
const given = new WeakMap<Scene, Map<string, GivenIdentities>>();

/**
 * One scene can be linked many times, and into itself. Each copy gets identities of its own, so that no object is taken for
 * its twin; scripts go on naming the objects of their own copy. They are the same at each load: the game's files, which are
 * named after them, stay as they are.
 */
export function separateLinkedIdentities(scene: Scene, link: SceneLinkNode, content: ObjectLists): void {
	const own = new Set(listIdentified(content));
	const others = [...listIdentified(scene), ...getAllLights(scene)].filter((object) => !own.has(object));
	const links = given.get(scene) ?? new Map<string, GivenIdentities>();
	given.set(scene, links);
	const path = getObjectPath(link);
	const known = links.get(path) ?? { ids: new Map<string, string>(), numbers: new Map<number, number>() };
	links.delete(path);
	const ids = new Set([...others.map(({ id }) => id), ...[...links.values()].flatMap(({ ids }) => [...ids.values()])]);
	const numbers = new Set([
		...others.map(({ uniqueId }) => uniqueId),
		...[...links.values()].flatMap(({ numbers }) => [...numbers.values()]),
	]);
	links.set(path, known);
	const { shift, ending } = getLinkShift(link);
	const renamed = new Map<unknown, string>();
	for (const object of own) {
		const { id, uniqueId } = object;
		// Managers of shapes have a number only.
		if (id) {
			let free = known.ids.get(id) ?? id;
			while (ids.has(free)) {
				free += ending;
			}
			known.ids.set(id, free);
			if (free !== id) {
				replaceId(object, free);
				renamed.set(id, free);
			}
		}
		object.uniqueId = known.numbers.get(uniqueId) ?? uniqueId;
		while (numbers.has(object.uniqueId)) {
			object.uniqueId = (object.uniqueId + shift) % numberRange;
		}
		known.numbers.set(uniqueId, object.uniqueId);
	}
	followObjects([...own, ...content.spriteManagers.flatMap(({ sprites }) => sprites)], renamed);
}
