import type { Node } from "korvale";

/** The nearest link to another scene above a node; null when there is none. */
export const findSceneLink = ({ parent }: Pick<Node, "parent">): Node | null =>
	!parent || parent.metadata?.["isSceneLink"] ? parent : findSceneLink(parent);

interface Placed extends Pick<Node, "parent"> {
	id: string;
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
