import type { AnimationGroup, Node, Scene } from "korvale";
import { isAtPath } from "../scene-links.ts";

// Scenes that are linked into another one may add animation groups with the same names. Each group stores in its metadata with
// which link it came, both in the editor and in games.

/** The path of that link, as the files of the edited scene refer to it. */
export const getLinkOfAnimationGroup = ({ metadata }: AnimationGroup): string | undefined => metadata?.["sceneLink"];

export function setLinkOfAnimationGroup(group: AnimationGroup, sceneLink: string): void {
	group.metadata = { ...group.metadata, sceneLink };
}

/** All groups with a name: the scene's own ones if there are any, otherwise those of linked scenes. */
export function listAnimationGroupsNamed({ animationGroups }: Scene, name: unknown): AnimationGroup[] {
	const groups = animationGroups.filter((group) => group.name === name);
	const own = groups.filter((group) => !getLinkOfAnimationGroup(group));
	return own.length > 0 ? own : groups;
}

/**
 * The group that came with a link; without `link`, the first one with this name. `viewer`: the link that shows the scene to whose
 * files `name` and `link` belong.
 */
export function findAnimationGroup(scene: Scene, name: unknown, link?: unknown, viewer?: Node | null): AnimationGroup | null {
	const cameWith = (isIt: (path: string) => boolean) =>
		scene.animationGroups.find((group) => group.name === name && isIt(getLinkOfAnimationGroup(group) ?? ""));
	const end = link ? `/${link}` : "";
	const near = viewer && cameWith((path) => path.endsWith(end) && isAtPath(viewer, path.slice(0, path.length - end.length)));
	if (near || !link) {
		return near ?? listAnimationGroupsNamed(scene, name)[0] ?? null;
	}
	// If that scene is linked itself, its own links have longer paths here.
	return cameWith((path) => path === link) ?? cameWith((path) => path.endsWith(`/${link}`)) ?? null;
}
