import { type Material, Node, type PlainRecord, type Scene } from "korvale";

// Whose is it? In a game, all linked scenes are one with the scene that links them, and each copy has scripts of its own.

/** The node to which an object of any kind belongs: the emitter of particles, the parent of sprites. */
export function getHolder(object: object): Node | null {
	const { parent, emitter, manager } = object as { parent?: unknown; emitter?: unknown; manager?: { parent?: unknown } }; // depends on the kind
	const holder = parent ?? emitter ?? manager?.parent;
	return holder instanceof Node ? holder : null;
}

/** The link with which an object came; null for those of the game's own scene, also where they hang below a link. */
export function findSceneLink(object: object): Node | null {
	const holder = getHolder(object);
	const link = !holder || holder.metadata?.["isSceneLink"] ? holder : findSceneLink(holder);
	return link && (object as Partial<Node>).metadata?.["isGuest"] ? findSceneLink(link) : link;
}

/** Each link has copies of its materials. This finds that of the material in a file. */
export const findLinkedMaterial = (scene: Scene, { uniqueId }: PlainRecord, link: Node): Material | undefined =>
	scene.materials.find(({ metadata }) => metadata?.["sceneLink"] === link.id && metadata["fileNumber"] === uniqueId);

interface Placed {
	id: string;
	parent: Node | null;
}

/**
 * Whether a path in a file refers to this object. A path consists of the ids of all links on the way to the object and its own
 * id, each as saved in its own scene. `viewer`: the link that shows the scene to which the file belongs; without it, any link
 * matches.
 */
export function isAtPath(object: Placed, path: string, viewer?: Node | null): boolean {
	const link = findSceneLink(object);
	// If a scene is linked several times, the objects of the later links have a suffix after their ids.
	const suffix: string = link?.metadata?.["idSuffix"] ?? "";
	for (let { id } = object; ; id = id.slice(0, -suffix.length)) {
		const isWhole = path === id && (!viewer || viewer === link);
		if (isWhole || (link && path.endsWith(`/${id}`) && isAtPath(link, path.slice(0, -id.length - 1), viewer))) {
			return true;
		}
		if (!suffix || !id.endsWith(suffix)) {
			return false;
		}
	}
}
