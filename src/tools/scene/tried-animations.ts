import { type AnimationGroup, Observable, type Scene, type TargetedAnimation } from "korvale";
import { getInspectorPropertyValue, setInspectorEffectivePropertyValue } from "../property.ts";
import { onBeforeStepObservable, onEditedObservable } from "../undoredo.ts";

/*
 * Animation groups that the user plays in the editor to look at them. The engine leaves objects where a group has moved them;
 * here they return to where the user had put them, as soon as nothing that plays moves them any more.
 */

/**
 * Told before a scene is written somewhere, or played as a game: whoever moves its objects without meaning an edit puts them
 * back now.
 */
export const onBeforeSceneIsRead = new Observable<Scene>();

/** Some groups have begun or come to their end. */
export const onTriedAnimationsChanged = new Observable<void>();

interface Trial {
	/** What each playing group moves. */
	groups: Map<AnimationGroup, readonly TargetedAnimation[]>;
	/** The values at rest: object → path → value. */
	resting: Map<object, Map<string, unknown>>;
}

const trials = new Map<Scene, Trial>();

interface Copyable {
	clone?(): unknown;
	copyFrom?(other: unknown): void;
}

function read(object: object, path: string): unknown {
	try {
		const value = getInspectorPropertyValue(object, path) as Copyable | null | undefined;
		return value?.clone?.() ?? value;
	} catch {
		return undefined; // the path leads nowhere now, so nothing is moved
	}
}

function write(object: object, path: string, value: unknown): void {
	if (value === undefined) {
		return;
	}
	try {
		const present = getInspectorPropertyValue(object, path) as Copyable | null | undefined;
		// Fields of the inspector hold on to vectors and colours.
		if (value && present?.copyFrom) {
			present.copyFrom(value);
			setInspectorEffectivePropertyValue(object, path, present);
		} else {
			setInspectorEffectivePropertyValue(object, path, (value as Copyable | null)?.clone?.() ?? value);
		}
	} catch {
		// The material or the like that was moved has left the object since.
	}
}

function forEachResting({ resting }: Trial, visit: (object: object, path: string, values: Map<string, unknown>) => void): void {
	for (const [object, values] of resting) {
		for (const path of values.keys()) {
			visit(object, path, values);
		}
	}
}

function getTrial(scene: Scene): Trial {
	const known = trials.get(scene);
	if (known) {
		return known;
	}
	const trial: Trial = { groups: new Map(), resting: new Map() };
	trials.set(scene, trial);
	scene.onDisposeObservable.addOnce(() => trials.delete(scene));
	return trial;
}

/** Plays groups, or these frames of them, over and over. */
export function tryAnimations(groups: Iterable<AnimationGroup>, frames?: { from: number; to: number }): void {
	for (const group of groups) {
		const { groups: playing, resting } = getTrial(group.getScene());
		playing.set(group, group.targetedAnimations.slice());
		for (const { animation, target } of group.targetedAnimations) {
			const values = resting.get(target) ?? new Map<string, unknown>();
			resting.set(target, values);
			if (!values.has(animation.targetProperty)) {
				values.set(animation.targetProperty, read(target, animation.targetProperty));
			}
		}
		if (frames) {
			group.start(true, 1, frames.from, frames.to);
		} else {
			group.play(true);
		}
	}
	onTriedAnimationsChanged.notify();
}

/** Stops groups, whoever has started them. What the user has only tried out goes back to its place. */
export function stopAnimations(scene: Scene, groups: Iterable<AnimationGroup> = scene.animationGroups): void {
	const trial = trials.get(scene);
	for (const group of groups) {
		group.stop();
		trial?.groups.delete(group);
	}
	if (trial) {
		const moved = new Map<object, Set<string>>();
		for (const { animation, target } of [...trial.groups.values()].flat()) {
			moved.set(target, (moved.get(target) ?? new Set()).add(animation.targetProperty));
		}
		forEachResting(trial, (object, path, values) => {
			if (!moved.get(object)?.has(path)) {
				write(object, path, values.get(path));
				values.delete(path);
			}
			if (values.size === 0) {
				trial.resting.delete(object);
			}
		});
	}
	onTriedAnimationsChanged.notify();
}

/** Before the scene is written somewhere: it is to hold what the user has made, not a moment of a movement. */
export function endTrials(scene: Scene): void {
	onBeforeSceneIsRead.notify(scene);
	const trial = trials.get(scene);
	if (trial && trial.groups.size > 0) {
		stopAnimations(scene, [...trial.groups.keys()]);
	}
}

// An edit that is undone or redone meets the values at rest, and changes them. The movement goes on from the next frame.
let isAtRest = false;
onBeforeStepObservable.add(() => {
	isAtRest = true;
	for (const trial of trials.values()) {
		forEachResting(trial, (object, path, values) => write(object, path, values.get(path)));
	}
});
onEditedObservable.add(() => {
	if (isAtRest) {
		isAtRest = false;
		for (const trial of trials.values()) {
			forEachResting(trial, (object, path, values) => values.set(path, read(object, path)));
		}
	}
});
