import { type ListName, type Node, type ObjectOf, type Scene, Sprite, type TransformNode } from "korvale";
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

/** What takes an object's place belongs to whom that belonged to. */
export function inheritOwner(successor: object, predecessor: object): void {
	const owner = owners.get(predecessor);
	if (owner) {
		owners.set(successor, owner);
	} else {
		owners.delete(successor);
	}
}

/** The link that an object came with; null for what belongs to the edited scene, its links among them. */
export const getOwner = (object: object): SceneLink | null => owners.get(object instanceof Sprite ? object.manager : object) ?? null;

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

/** Everything in a list of the scene, with what links show. The live list: undo and sorting write into it. */
export const listShown = <K extends ListName>(scene: Scene, name: K): ObjectOf<K>[] => scene[name] as ObjectOf<K>[]; // the same, to the compiler

/** What belongs to the edited scene itself. Filtered anew at each call, so not for each frame. */
export const listOwn = <K extends ListName>(scene: Scene, name: K): ObjectOf<K>[] =>
	listShown(scene, name).filter((object) => !isLinked(object as object));

type Key = "id" | "name" | "uniqueId";

/** The first own object of a list with that id, name or number. */
export function findOwn<K extends ListName>(scene: Scene, name: K, key: Key, value: unknown): ObjectOf<K> | null {
	const isIt = (object: { [key in Key]?: unknown }) => object[key] === value && !isLinked(object);
	return listShown(scene, name).find((object) => isIt(object as object)) ?? null;
}

/** In the order in which the engine looks them up. */
const nodeLists = ["meshes", "transformNodes", "lights", "cameras"] as const;

/** Lights that are drawn together stand in no list of the scene: see `getAllLights`. */
export const listShownNodes = (scene: Scene): Node[] => nodeLists.flatMap((name): Node[] => listShown(scene, name));

export const listOwnNodes = (scene: Scene): Node[] => listShownNodes(scene).filter((node) => !isLinked(node));

export function findOwnNode(scene: Scene, key: Key, value: unknown): Node | null {
	for (const name of nodeLists) {
		const found: Node | null = findOwn(scene, name, key, value);
		if (found) {
			return found;
		}
	}
	return null;
}
