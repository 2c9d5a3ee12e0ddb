import type { Node } from "korvale";

/** The nearest link to another scene among what a node hangs on. */
export const findSceneLink = ({ parent }: Pick<Node, "parent">): Node | null =>
	!parent || parent.metadata?.["isSceneLink"] ? parent : findSceneLink(parent);

interface Placed extends Pick<Node, "parent"> {
	id: string;
}

/**
 * Whether files mean this object by a path: the ids of the links on the way to it, and its own, as each has it in the files of its
 * own scene. `viewer`: the link that shows the scene of these files; without one any will do.
 */
export function isAtPath(object: Placed, path: string, viewer?: Node | null): boolean {
	const link = findSceneLink(object);
	// Where a scene is linked several times, what the later links show has other ids.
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
