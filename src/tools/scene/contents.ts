import { Bone, type ListName, type Material, type Node, type ObjectOf, type Scene, Sprite, type TransformNode } from "korvale";
import type { OwnKind } from "../guards/own-kinds.ts";

// The engine keeps everything that is drawn in the lists of one scene: what belongs to the edited scene, and what its links
// show of other scenes. Only this module reads these lists. Whoever edits, offers, names or saves objects asks for the own
// ones; whoever picks, counts, draws or exports asks for all that are shown.

type SceneLink = OwnKind<"SceneLinkNode", TransformNode>;

/** The link whose reading made an object. */
const owners = new WeakMap<object, SceneLink>();

/** Says of what was read for a link that it belongs to another scene. */
export function giveToLink(objects: Iterable<object>, link: SceneLink): void {
	for (const object of objects) {
		owners.set(object, link);
	}
}

/** What replaces an object belongs to whom that belonged to. */
export function inheritOwner(successor: object, predecessor: object): void {
	const owner = owners.get(predecessor);
	if (owner) {
		owners.set(successor, owner);
	} else {
		owners.delete(successor);
	}
}

/** Sprites and bones come and go within what holds them. */
const getHolder = (object: object): object =>
	object instanceof Sprite ? object.manager : object instanceof Bone ? object.getSkeleton() : object;

/** The link that an object came with; null for what belongs to the edited scene, its links among them. */
export const getOwner = (object: object): SceneLink | null => owners.get(getHolder(object)) ?? null;

/** Whether an object of any kind belongs to a linked scene. The links of the edited scene itself don't. */
export const isLinked = (object: object): boolean => getOwner(object) !== null;

/**
 * What the edited scene has of an object: the very same, or its link that shows it, also through links of linked scenes. `viewer`:
 * the link that shows the scene in question, if that isn't the edited one.
 */
export function getOwnFor<T extends object>(object: T, viewer: SceneLink | null = null): T | SceneLink {
	const owner = getOwner(object);
	return owner && owner !== viewer ? getOwnFor(owner, viewer) : object;
}

/** For lists in which an object stands beside its namesakes: with the names of the links that show it. */
export function getFullName(object: { name: string }): string {
	const links: string[] = [];
	for (let link = getOwner(object); link; link = getOwner(link)) {
		links.unshift(link.name);
	}
	return links.length > 0 ? `${object.name} (${links.join("/")})` : object.name;
}

/** Everything in a list of the scene, with what links show. The live list: undo and sorting write into it. */
export const listShown = <K extends ListName>(scene: Scene, name: K): ObjectOf<K>[] => scene[name] as ObjectOf<K>[]; // the same, to the compiler

export const keepOwn = <T extends object>(objects: readonly T[]): T[] => objects.filter((object) => !isLinked(object));

/** What belongs to the edited scene itself. Filtered anew at each call, so not for each frame. */
export const listOwn = <K extends ListName>(scene: Scene, name: K): ObjectOf<K>[] =>
	keepOwn(listShown(scene, name) as (ObjectOf<K> & object)[]); // lists hold objects

type Key = "id" | "name" | "uniqueId";

/** An own object comes before all that links show: they may have namesakes. */
function find(scene: Scene, names: readonly ListName[], key: Key, value: unknown, withLinked: boolean): object | null {
	let linked: object | null = null;
	for (const name of names) {
		const objects: readonly { [key in Key]?: unknown }[] = scene[name];
		for (const object of objects.filter((object) => object[key] === value)) {
			if (!isLinked(object)) {
				return object;
			}
			linked ??= object;
		}
	}
	return withLinked ? linked : null;
}

// The casts below name what the lists hold.

/** The first own object of a list with that id, name or number. */
export const findOwn = <K extends ListName>(scene: Scene, name: K, key: Key, value: unknown) =>
	find(scene, [name], key, value, false) as ObjectOf<K> | null;

/** The first own object with that id, name or number, or else the first that a link shows. */
export const findShown = <K extends ListName>(scene: Scene, name: K, key: Key, value: unknown) =>
	find(scene, [name], key, value, true) as ObjectOf<K> | null;

/** In the order in which the engine looks them up. Lights that are drawn together stand in no list: see `getAllLights`. */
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

/** All nodes that hang under no other, those of the editor's equipment and of links too. The live list. */
export const listRootNodes = (scene: Scene): Node[] => scene.rootNodes;

/** The live list in which a node stands. */
export const getSiblings = (node: Node): Node[] => (node.parent ? node.parent._children : listRootNodes(node.getScene()));
