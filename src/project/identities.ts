import { type ListName, type ObjectLists, type PlainRecord, type Scene, Tools } from "korvale";
import { followObjects } from "../kinds/named-objects.ts";
import type { SceneLinkNode } from "../kinds/scene-link/scene-link-node.ts";
import { getAllLights } from "../tools/light/cluster.ts";
import { keepOwn, listOwn, listOwnNodes } from "../tools/scene/contents.ts";
import { getLinkShift, getObjectPath, numberRange, replaceId } from "../tools/scene/object-path.ts";
import { UniqueNumber } from "../tools/tools.ts";
import { listMaterials } from "./material-files.ts";

interface Identified {
	id: string;
	uniqueId: number;
	metadata?: PlainRecord | null;
}

/**
 * Gives new ids to objects whose `id` or `uniqueId` another object has already, as happens when a file was copied by hand. Files
 * are named after ids, so one object would replace the other.
 */
export function separateIdentities(scene: Scene): void {
	// Linked objects got unique ids when their link was read.
	for (const name of ["meshes", "transformNodes", "lights", "cameras", "geometries", "skeletons"] as const) {
		separate("id", listOwn(scene, name));
	}
	separate("uniqueId", listOwnNodes(scene));
	separate("uniqueId", listOwn(scene, "animationGroups"));
	separate("uniqueId", listMaterials(scene));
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

type IdentifiedLists = Pick<ObjectLists, (typeof identifiedLists)[number]>;

/** With their bones and morph targets, which animations refer to. */
function listIdentified(lists: IdentifiedLists): Identified[] {
	const bones = lists.skeletons.flatMap((skeleton) => skeleton.bones);
	const morphTargets = lists.morphTargetManagers.flatMap((manager) =>
		Array.from({ length: manager.numTargets }, (_, index) => manager.getTarget(index)),
	);
	return [...identifiedLists.flatMap((name) => lists[name] as unknown as Identified[]), ...bones, ...morphTargets]; // all of these have both
}

type Identity = string | number;

/** The ids that linked objects have in this window. */
class GivenIdentities {
	/** By the path of the link, then by the id in the linked scene's own files. */
	readonly links = new Map<string, Map<Identity, Identity>>();
	/** These ids are never used again, since an undo may restore a removed link. */
	readonly taken = new Set<Identity>();
}

const givenIn = new WeakMap<Scene, GivenIdentities>();

/**
 * Gives a link's objects ids that are unique in this scene, since a scene can be linked several times, even into itself. Scripts
 * still refer to the objects of their own copy. The ids are the same at each load, because files of the game are named after
 * them.
 */
export function separateLinkedIdentities(scene: Scene, link: SceneLinkNode, content: ObjectLists): void {
	const given = givenIn.get(scene) ?? new GivenIdentities();
	givenIn.set(scene, given);
	const path = getObjectPath(link);
	const known = given.links.get(path) ?? new Map<Identity, Identity>();
	given.links.set(path, known);
	const others = new Set<Identity>();
	// Filter each list on its own. Joining them first would copy the objects of all links for each link.
	const ownLists = Object.fromEntries(identifiedLists.map((name) => [name, listOwn(scene, name)])) as IdentifiedLists; // it has all of them
	for (const { id, uniqueId } of [...listIdentified(ownLists), ...keepOwn(getAllLights(scene))]) {
		others.add(id).add(uniqueId);
	}
	const give = <T extends Identity>(stored: T, change: (identity: T) => T): T => {
		let free = (known.get(stored) ?? stored) as T; // ids map to ids, and numbers to numbers
		while (others.has(free) || (given.taken.has(free) && known.get(stored) !== free)) {
			free = change(free);
		}
		known.set(stored, free);
		given.taken.add(free);
		return free;
	};
	const { shift, suffix } = getLinkShift(link);
	const renamed = new Map<unknown, string>();
	const objects = new Set(listIdentified(content));
	for (const object of objects) {
		const { id } = object;
		// Morph target managers only have a `uniqueId`.
		const free = id && give(id, (id) => id + suffix);
		if (free !== id) {
			replaceId(object, free);
			renamed.set(id, free);
		}
		object.uniqueId = give(object.uniqueId, (number) => (number + shift) % numberRange);
	}
	followObjects([...objects, ...content.spriteManagers.flatMap(({ sprites }) => sprites)], renamed);
}
