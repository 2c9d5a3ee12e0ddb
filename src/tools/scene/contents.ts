import {
	Bone,
	type ClusteredLightContainer,
	type ListName,
	listNames,
	type Material,
	type Node,
	type ObjectOf,
	type Scene,
	Sprite,
	type TransformNode,
} from "korvale";
import { classNameOf } from "../guards/class-name.ts";
import type { OwnKind } from "../guards/own-kinds.ts";
import { stack } from "../undo-stack.ts";

// The engine keeps everything that it draws in the lists of a single scene: the objects of the edited scene, and those that it
// shows of linked scenes. Only this module reads these lists. Use the scene's own objects (`listOwn`, `findOwn`) to edit, offer,
// name or save something, and all that are shown (`listShown`, `findShown`) to pick, count, draw or export. What must reach
// everything, such as the new name of a file, goes through `listContents` and `listUndone`.

type SceneLink = OwnKind<"SceneLinkNode", TransformNode>;

/** The link for which an object was loaded. */
const owners = new WeakMap<object, SceneLink>();

/** Marks objects as belonging to the linked scene. */
export function giveToLink(objects: Iterable<object>, link: SceneLink): void {
	for (const object of objects) {
		owners.set(object, link);
	}
}

/** Call it when an object is replaced: the new one belongs to the same scene. */
export function inheritOwner(successor: object, predecessor: object): void {
	const owner = owners.get(predecessor);
	if (owner) {
		owners.set(successor, owner);
	} else {
		owners.delete(successor);
	}
}

/** Sprites and bones aren't marked themselves, but belong to their manager or skeleton. */
const getHolder = (object: object): object =>
	object instanceof Sprite ? object.manager : object instanceof Bone ? object.getSkeleton() : object;

/** The link that shows an object; null for objects of the edited scene, including its links. */
export const getOwner = (object: object): SceneLink | null => owners.get(getHolder(object)) ?? null;

/** Whether an object of any kind belongs to a linked scene. The links of the edited scene itself don't. */
export const isLinked = (object: object): boolean => getOwner(object) !== null;

/** How many links lead to an object: none to those of the edited scene, two to those of a scene that a linked one links itself. */
export function countLinks(object: object): number {
	const owner = getOwner(object);
	return owner ? 1 + countLinks(owner) : 0;
}

/**
 * The object itself, if it belongs to the edited scene; otherwise the scene's own link that shows it, directly or through further
 * links. `viewer`: a link, to ask the same for its scene instead of the edited one.
 */
export function getOwnFor<T extends object>(object: T, viewer: SceneLink | null = null): T | SceneLink {
	const owner = getOwner(object);
	return owner && owner !== viewer ? getOwnFor(owner, viewer) : object;
}

/** A name that is unique among objects of the same name: with the names of the links that show it. */
export function getFullName(object: { name: string }): string {
	const links: string[] = [];
	for (let link = getOwner(object); link; link = getOwner(link)) {
		links.unshift(link.name);
	}
	return links.length > 0 ? `${object.name} (${links.join("/")})` : object.name;
}

/** All objects in a list of the scene, including linked ones. This is the live array: undo and sorting write into it. */
export const listShown = <K extends ListName>(scene: Scene, name: K): ObjectOf<K>[] => scene[name] as ObjectOf<K>[]; // the same, to the compiler

export const keepOwn = <T extends object>(objects: readonly T[]): T[] => objects.filter((object) => !isLinked(object));

/** The objects of the edited scene itself. This filters the list at each call, so don't use it in every frame. */
export const listOwn = <K extends ListName>(scene: Scene, name: K): ObjectOf<K>[] =>
	keepOwn(listShown(scene, name) as (ObjectOf<K> & object)[]); // lists hold objects

type Key = "id" | "name" | "uniqueId";

/** `uniqueId` counts up, so it tells the order in which objects were created. The names of their files don't. */
export const byAge = (a: { uniqueId: number }, b: { uniqueId: number }): number => a.uniqueId - b.uniqueId;

/**
 * The scene's own objects win over linked ones, which may have the same ids or names, and these over what they link themselves. Of
 * several with one name, the oldest counts, as in games: after a load, meshes are in the order of their files.
 */
function find(scene: Scene, names: readonly ListName[], key: Key, value: unknown, withLinked: boolean): object | null {
	let linked: object | null = null;
	for (const name of names) {
		const objects: readonly { id?: unknown; name?: unknown; uniqueId: number }[] = scene[name];
		const found = objects.filter((object) => object[key] === value);
		const [first = null] = found.sort((a, b) => countLinks(a) - countLinks(b) || byAge(a, b));
		if (first && !isLinked(first)) {
			return first;
		}
		linked ??= first;
	}
	return withLinked ? linked : null;
}

// The casts below name what the lists hold.

/** The own object of a list with that value. */
export const findOwn = <K extends ListName>(scene: Scene, name: K, key: Key, value: unknown) =>
	find(scene, [name], key, value, false) as ObjectOf<K> | null;

/** The own object with that value, or else a linked one. */
export const findShown = <K extends ListName>(scene: Scene, name: K, key: Key, value: unknown) =>
	find(scene, [name], key, value, true) as ObjectOf<K> | null;

/** In the order in which the engine searches them. Clustered lights are in no list: see `getAllLights`. */
const nodeLists = ["meshes", "transformNodes", "lights", "cameras"] as const;

export const listShownNodes = (scene: Scene): Node[] => nodeLists.flatMap((name): Node[] => listShown(scene, name));
export const listOwnNodes = (scene: Scene): Node[] => keepOwn(listShownNodes(scene));
export const findShownNode = (scene: Scene, key: Key, value: unknown) => find(scene, nodeLists, key, value, true) as Node | null;
export const findOwnNode = (scene: Scene, key: Key, value: unknown) => find(scene, nodeLists, key, value, false) as Node | null;

const materialLists = ["materials", "multiMaterials"] as const;

export const listShownMaterials = (scene: Scene): Material[] => materialLists.flatMap((name): Material[] => listShown(scene, name));
export const listOwnMaterials = (scene: Scene): Material[] => keepOwn(listShownMaterials(scene));
export const findShownMaterial = (scene: Scene, key: Key, value: unknown) =>
	find(scene, materialLists, key, value, true) as Material | null;
export const findOwnMaterial = (scene: Scene, key: Key, value: unknown) => find(scene, materialLists, key, value, false) as Material | null;

/** All nodes without a parent, including the editor's own and links. This is the live array. */
export const listRootNodes = (scene: Scene): Node[] => scene.rootNodes;

/** The live array that holds the node. */
export const getSiblings = (node: Node): Node[] => (node.parent ? node.parent._children : listRootNodes(node.getScene()));

type Held = (object: object) => readonly object[];

const heldBy = new Map<string, Held>([["ClusteredLightContainer", (container) => (container as ClusteredLightContainer).lights]]);

/** For objects of these classes that hold others, which may be in no list of the scene. Kinds of objects (src/kinds) add theirs. */
export function addHolders(classNames: readonly string[], getHeld: Held): void {
	for (const name of classNames) {
		heldBy.set(name, getHeld);
	}
}

const withHeld = (object: object): readonly object[] => [object, ...(heldBy.get(classNameOf(object))?.(object) ?? [])];

/** All that is in the scene, wherever it is held: clustered lights and the sprites of switched-off nodes are in none of its lists. */
export const listContents = (scene: Scene, names: readonly ListName[] = listNames): object[] => [
	...new Set(names.flatMap((name) => (listShown(scene, name) as object[]).flatMap(withHeld))),
];

/** All that undo and redo can bring back, with everything that goes along, and the values that they put back. */
export function listUndone(): object[] {
	const steps = new Set<unknown>(stack.flatMap(({ objects = [], kept = {} }) => [...objects, kept, ...Object.values(kept)]));
	return [...steps].filter((value) => typeof value === "object" && value !== null).flatMap(withHeld);
}

/** The same, with everything to which it refers: nothing in here may be disposed. Ask once for a batch. */
export function listUsedByUndone(): ReadonlySet<unknown> {
	const undone = listUndone();
	return new Set([...undone, ...undone.flatMap((object) => Object.values(object))]);
}
