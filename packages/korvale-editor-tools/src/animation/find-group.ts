import type { AnimationGroup, Node, Scene } from "korvale";
import { isAtPath } from "../scene-links.ts";

// Scenes that are linked into another one may add animation groups with the same names. Each group stores in its metadata with
// which link it came, both in the editor and in games.

/** The path of that link, as the files of the edited scene refer to it. */
export const getLinkOfAnimationGroup = ({ metadata }: AnimationGroup): string | undefined => metadata?.["sceneLink"];

export function setLinkOfAnimationGroup(group: AnimationGroup, sceneLink: string): void {
	group.metadata = { ...group.metadata, sceneLink };
}

const ownFirst = (groups: AnimationGroup[]): AnimationGroup[] => {
	const own = groups.filter((group) => !getLinkOfAnimationGroup(group));
	return own.length > 0 ? own : groups;
};

/** All groups with a name: the scene's own ones if there are any, otherwise those of linked scenes. */
export const listAnimationGroupsNamed = ({ animationGroups }: Scene, name: unknown): AnimationGroup[] =>
	ownFirst(animationGroups.filter((group) => group.name === name));

/** How files refer to an animation group. */
interface GroupReference {
	name: unknown;
	/** The link with which it came; without one, the scene's own group is meant. */
	link?: unknown;
	/** Models that were imported twice bring groups with equal names. Older files lack it, and a model that is read anew has others. */
	uniqueId?: unknown;
}

/** `viewer`: the link that shows the scene to whose files the reference belongs. */
export function findAnimationGroup(
	{ animationGroups }: Scene,
	{ name, link, uniqueId }: GroupReference,
	viewer?: Node | null,
): AnimationGroup | null {
	const find = (groups: AnimationGroup[]): AnimationGroup | undefined => {
		const cameWith = (isIt: (path: string) => boolean) => groups.find((group) => isIt(getLinkOfAnimationGroup(group) ?? ""));
		const end = link ? `/${link}` : "";
		const near = viewer && cameWith((path) => path.endsWith(end) && isAtPath(viewer, path.slice(0, path.length - end.length)));
		if (near || !link) {
			return near ?? ownFirst(groups)[0];
		}
		// If that scene is linked itself, its own links have longer paths here.
		return cameWith((path) => path === link) ?? cameWith((path) => path.endsWith(`/${link}`));
	};
	return (
		find(animationGroups.filter((group) => group.uniqueId === uniqueId)) ??
		find(animationGroups.filter((group) => group.name === name)) ??
		null
	);
}
