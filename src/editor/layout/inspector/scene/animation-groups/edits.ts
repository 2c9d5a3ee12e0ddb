import { AnimationGroup, type Scene } from "korvale";
import { findNearestGroup } from "korvale-editor-tools";
import { renameAnimationGroup } from "../../../../../kinds/animation-group.ts";
import { followObjects } from "../../../../../kinds/named-objects.ts";
import { stopAnimations } from "../../../../../tools/scene/animation-preview.ts";
import { keepOwn, listContents, listOwn, listShown, listUndone } from "../../../../../tools/scene/contents.ts";
import { noteOtherEdit } from "../../../../../tools/undoredo.ts";
import { runListedEdit } from "../../../../edits/edit.ts";

// What the list of animation groups does to the scene.

/** Restores the values of their objects. After an undo, the groups are at the end of the list. */
export function removeGroups(scene: Scene, groups: readonly AnimationGroup[]): void {
	const removed = groups.filter((group) => listShown(scene, "animationGroups").includes(group));
	if (removed.length === 0) {
		return;
	}
	const remove = () => {
		stopAnimations(scene, removed);
		for (const group of removed) {
			scene.removeAnimationGroup(group);
		}
	};
	const add = () => {
		for (const group of removed) {
			if (!listShown(scene, "animationGroups").includes(group)) {
				scene.addAnimationGroup(group);
			}
		}
	};
	runListedEdit({ objects: removed, redo: remove, undo: add });
}

/** Scripts of the scene refer to groups by name. Where others have the same one, only those near the group mean it. */
export function renameGroup(group: AnimationGroup, name: string): void {
	const former = group.name;
	const scene = group.getScene();
	const alike = listOwn(scene, "animationGroups").filter((other) => other === group || [former, name].includes(other.name));
	const isMeant = (carrier: object) => alike.length === 1 || findNearestGroup(carrier, alike) === group;
	const rename = (from: string, to: string) => () => {
		renameAnimationGroup(group, to);
		for (const carrier of [scene, ...keepOwn(listContents(scene)), ...listUndone()]) {
			followObjects([carrier], { get: (old) => (old === from && isMeant(carrier) ? to : undefined) });
		}
	};
	runListedEdit({ objects: [group], redo: rename(former, name), undo: rename(name, former) });
}

export function leaveOutOfGames(groups: readonly AnimationGroup[], isLeftOut: boolean): void {
	const former = groups.map(({ doNotSerialize }) => doNotSerialize);
	const write = (values: readonly boolean[]) => {
		for (const [index, group] of groups.entries()) {
			group.doNotSerialize = values[index]!;
		}
	};
	runListedEdit({ objects: groups, redo: () => write(groups.map(() => isLeftOut)), undo: () => write(former) });
}

/** Creates a group that plays everything that the others play. It shares their animations, and the others stay. */
export function mergeGroups(scene: Scene, name: string, groups: readonly AnimationGroup[]): AnimationGroup {
	const merged = new AnimationGroup(name, scene);
	for (const { animation, target } of groups.flatMap(({ targetedAnimations }) => targetedAnimations)) {
		merged.addTargetedAnimation(animation, target);
	}
	noteOtherEdit({ isShown: true, object: scene });
	return merged;
}

/** Changes the order of some groups among themselves. Groups that a search hides keep their positions. */
export function reorderGroups(scene: Scene, order: readonly AnimationGroup[]): void {
	const animationGroups = listShown(scene, "animationGroups");
	const moved = new Set(order);
	const indices = [...animationGroups.keys()].filter((index) => moved.has(animationGroups[index]!));
	for (const [position, index] of indices.entries()) {
		animationGroups[index] = order[position]!;
	}
	noteOtherEdit({ isShown: true, object: scene });
}

/** The selection after a click. A range starts at the group that was selected last. */
export function selectByClick(
	listed: readonly AnimationGroup[],
	selected: readonly AnimationGroup[],
	clicked: AnimationGroup,
	keys: { toggle: boolean; range: boolean },
): AnimationGroup[] {
	if (keys.toggle) {
		return selected.includes(clicked) ? selected.filter((group) => group !== clicked) : [...selected, clicked];
	}
	// Removed groups stay selected.
	const last = selected.findLast((group) => listed.includes(group));
	if (!keys.range || !last) {
		return [clicked];
	}
	const [from, to] = [listed.indexOf(last), listed.indexOf(clicked)].sort((a, b) => a - b);
	return [...new Set([...selected, ...listed.slice(from, to! + 1)])];
}
