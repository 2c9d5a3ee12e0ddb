import { type AnimationGroup, Observable, type Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { onBeforeStepObservable, onEditedObservable } from "../undoredo.ts";
import { copyAnimatedValue, restoreAnimatedValue } from "./animated-values.ts";
import { listShown } from "./contents.ts";

/*
 * Animations that the user previews in the editor: animation groups, ranges of skeletons, sprites. The engine would leave objects
 * where the animation has moved them. Here, they return to the user's values as soon as no preview moves them any more.
 */

/** Notified before a scene is saved, exported or played: previews that change its objects must restore the user's values now. */
export const onBeforeSceneIsRead = new Observable<Scene>();

/** Notified when that is over, and previews may continue. */
export const onAfterSceneIsRead = new Observable<Scene>();

/**
 * Functions that restore the user's values of all that a preview has changed. Each returns a function that brings the preview's
 * values back. Neither may have other side effects.
 */
export const previewRestorers = new Set<() => () => void>();

/** Reads the scene with the user's values, whatever a cinematic or another preview shows at this moment. */
export function readWithoutPreview<T>(read: () => T): T {
	const restorers = [...previewRestorers].map((rest) => rest());
	try {
		return read();
	} finally {
		for (const goBack of restorers.reverse()) {
			goBack();
		}
	}
}

/** Names the cinematic of which the scene shows a frame, if that frame changes the object. The cinematic editor, which is loaded later, answers. */
export const shownCinematic = { findNameFor: (_object: object): string | null => null };

/** Notified before a preview begins: it takes the present values for the user's, so other previews must restore those now. */
export const onBeforePreview = new Observable<void>();

/** Some previews have begun or ended. */
export const onPreviewsChanged = new Observable<void>();

export interface AnimationPreview {
	/** The values that it changes. */
	moved: readonly (readonly [object: object, path: string])[];
	start(): void;
	stop(): void;
}

interface ScenePreviews {
	/** By what moves: a group, a skeleton, a sprite. */
	previews: Map<object, AnimationPreview>;
	/** The values without the preview: object → path → value. */
	originals: Map<object, Map<string, unknown>>;
}

const allPreviews = new Map<Scene, ScenePreviews>();

function forEachOriginal({ originals }: ScenePreviews, visit: (object: object, path: string, values: Map<string, unknown>) => void): void {
	for (const [object, values] of originals) {
		for (const path of values.keys()) {
			visit(object, path, values);
		}
	}
}

function getScenePreviews(scene: Scene): ScenePreviews {
	const known = allPreviews.get(scene);
	if (known) {
		return known;
	}
	const scenePreviews: ScenePreviews = { previews: new Map(), originals: new Map() };
	allPreviews.set(scene, scenePreviews);
	scene.onDisposeObservable.addOnce(() => allPreviews.delete(scene));
	return scenePreviews;
}

/** Starts a preview that runs until it is stopped here, or the scene is saved, exported or played. */
export function previewMovement(scene: Scene, mover: object, preview: AnimationPreview): void {
	onBeforePreview.notify();
	const { previews, originals } = getScenePreviews(scene);
	previews.set(mover, preview);
	for (const [object, path] of preview.moved) {
		const values = originals.get(object) ?? new Map<string, unknown>();
		originals.set(object, values);
		if (!values.has(path)) {
			values.set(path, copyAnimatedValue(object, path));
		}
	}
	preview.start();
	onPreviewsChanged.notify();
}

/** What was moved gets its own values back. */
export function stopPreviewsOf(scene: Scene, movers: Iterable<object>): void {
	const scenePreviews = getScenePreviews(scene);
	for (const mover of movers) {
		scenePreviews.previews.get(mover)?.stop();
		scenePreviews.previews.delete(mover);
	}
	const moved = new Map<object, Set<string>>();
	for (const [object, path] of [...scenePreviews.previews.values()].flatMap((preview) => preview.moved)) {
		moved.set(object, (moved.get(object) ?? new Set()).add(path));
	}
	forEachOriginal(scenePreviews, (object, path, values) => {
		if (!moved.get(object)?.has(path)) {
			restoreAnimatedValue(object, path, values.get(path));
			values.delete(path);
		}
		if (values.size === 0) {
			scenePreviews.originals.delete(object);
		}
	});
	onPreviewsChanged.notify();
}

/** The default settings of groups. They remember how they were last played, and a game would play them in the same way. */
const ownPlayback = new WeakMap<AnimationGroup, { loopAnimation: boolean; speedRatio: number }>();

/** Plays groups, or these frames of them, over and over, or once with `loop: false`. */
export function previewAnimations(
	groups: Iterable<AnimationGroup>,
	range?: { from?: number; to?: number; loop?: boolean; speed?: number },
): void {
	for (const group of groups) {
		const { loopAnimation, speedRatio } = group;
		const playback = ownPlayback.get(group) ?? { loopAnimation, speedRatio };
		ownPlayback.set(group, playback);
		const end = () => stopPreviewsOf(group.getScene(), [group]);
		previewMovement(group.getScene(), group, {
			moved: group.targetedAnimations.map(({ animation, target }) => [target, animation.targetProperty]),
			start() {
				if (range) {
					group.start(range.loop ?? true, range.speed ?? 1, range.from, range.to);
				} else {
					group.play(true);
				}
				group.onAnimationGroupEndObservable.addOnce(end);
			},
			stop() {
				group.onAnimationGroupEndObservable.remove(end);
				group.stop();
				Object.assign(group, playback);
				ownPlayback.delete(group);
			},
		});
	}
}

/** Stops groups. Objects that were only animated for a preview get their own values back. */
export function stopAnimations(scene: Scene, groups: Iterable<AnimationGroup> = listShown(scene, "animationGroups")): void {
	const all = [...groups];
	stopPreviewsOf(scene, all);
	for (const group of all) {
		group.stop();
	}
}

/** Ends all previews and restores the user's values. */
export function stopAllPreviews(scene: Scene): void {
	const scenePreviews = allPreviews.get(scene);
	if (scenePreviews && scenePreviews.previews.size > 0) {
		stopPreviewsOf(scene, [...scenePreviews.previews.keys()]);
	}
}

/** How many operations are reading a scene: the export that follows a save begins before that save is over. */
const readers = new WeakMap<Scene, number>();

/** Call it before the scene is saved or exported, so that the files hold the user's values and not those of a preview. */
export function endPreviews(scene: Scene): void {
	readers.set(scene, (readers.get(scene) ?? 0) + 1);
	onBeforeSceneIsRead.notify(scene);
	stopAllPreviews(scene);
}

/** Call it when that is done or has failed. */
export function tellSceneIsRead({ layout }: EditorWindow): void {
	const { scene } = layout.preview;
	if (!scene || scene.isDisposed) {
		return;
	}
	const left = Math.max(0, (readers.get(scene) ?? 0) - 1);
	readers.set(scene, left);
	if (left === 0) {
		onAfterSceneIsRead.notify(scene);
	}
}

/**
 * Animated values that the user has edited meanwhile. The next frame overwrites them, so these edits have no effect, and an undo
 * would write values of the preview.
 */
const movedDuring = new WeakMap<object, [object: object, path: string][]>();

// An edit is undone or redone on the user's values, without the preview. That continues with the next frame.
let isWithoutPreview = false;
let keepWhatNeverCounted = () => {};
onBeforeStepObservable.add((step) => {
	isWithoutPreview = true;
	for (const scenePreviews of allPreviews.values()) {
		forEachOriginal(scenePreviews, (object, path, values) => restoreAnimatedValue(object, path, values.get(path)));
	}
	const moved = (step && movedDuring.get(step)) ?? [];
	const known = readWithoutPreview(() => moved.map(([object, path]) => [object, path, copyAnimatedValue(object, path)] as const));
	keepWhatNeverCounted = () => {
		for (const [object, path, value] of known) {
			restoreAnimatedValue(object, path, value);
		}
	};
});
previewRestorers.add(() => {
	const restorers: (() => void)[] = [];
	for (const scenePreviews of isWithoutPreview ? [] : allPreviews.values()) {
		forEachOriginal(scenePreviews, (object, path, values) => {
			const shown = copyAnimatedValue(object, path);
			restorers.push(() => restoreAnimatedValue(object, path, shown));
			restoreAnimatedValue(object, path, values.get(path));
		});
	}
	return () => {
		for (const goBack of restorers) {
			goBack();
		}
	};
});
onEditedObservable.add(({ step }) => {
	if (isWithoutPreview) {
		isWithoutPreview = false;
		keepWhatNeverCounted();
		for (const scenePreviews of allPreviews.values()) {
			forEachOriginal(scenePreviews, (object, path, values) => values.set(path, copyAnimatedValue(object, path)));
		}
	} else if (step) {
		const moved: [object, string][] = [];
		for (const scenePreviews of allPreviews.values()) {
			forEachOriginal(scenePreviews, (object, path) => moved.push([object, path]));
		}
		movedDuring.set(step, moved);
	}
});
