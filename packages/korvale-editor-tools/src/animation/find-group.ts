import type { AnimationGroup, Node, Scene } from "korvale";
import { isAtPath } from "../scene-links.ts";

// Scenes that are linked into another one bring animation groups of the same names. Each notes there with which link it came, and
// goes on doing so in the game.

/** As the files of the edited scene name that link. */
export const getLinkOfAnimationGroup = ({ metadata }: AnimationGroup): string | undefined => metadata?.["sceneLink"];

export function setLinkOfAnimationGroup(group: AnimationGroup, sceneLink: string): void {
	group.metadata = { ...group.metadata, sceneLink };
}

/** Those of a name: the scene's own ones, or else what its links have brought. */
export function listAnimationGroupsNamed({ animationGroups }: Scene, name: unknown): AnimationGroup[] {
	const groups = animationGroups.filter((group) => group.name === name);
	const own = groups.filter((group) => !getLinkOfAnimationGroup(group));
	return own.length > 0 ? own : groups;
}

/**
 * The one that came with a link; without one, the first that is meant by the name. `viewer`: the link that shows the scene whose
 * files say so.
 */
export function findAnimationGroup(scene: Scene, name: unknown, link?: unknown, viewer?: Node | null): AnimationGroup | null {
	const cameWith = (isIt: (path: string) => boolean) =>
		scene.animationGroups.find((group) => group.name === name && isIt(getLinkOfAnimationGroup(group) ?? ""));
	const end = link ? `/${link}` : "";
	const near = viewer && cameWith((path) => path.endsWith(end) && isAtPath(viewer, path.slice(0, path.length - end.length)));
	if (near || !link) {
		return near ?? listAnimationGroupsNamed(scene, name)[0] ?? null;
	}
	// Where the scene that says so is linked itself, its own links have longer paths.
	return cameWith((path) => path === link) ?? cameWith((path) => path.endsWith(`/${link}`)) ?? null;
}
