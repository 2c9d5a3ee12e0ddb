import { type AnimationGroup, Observable, type Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { onBeforeStepObservable, onEditedObservable } from "../undoredo.ts";
import { copyAnimatedValue, restoreAnimatedValue } from "./animated-values.ts";
import { listShown } from "./contents.ts";

/*
 * What the user lets move in the editor to look at it: animation groups, ranges of skeletons, sprites. The engine leaves
 * objects where they have been moved; here they return to where the user had put them, as soon as nothing moves them any more.
 */

/**
 * Told before a scene is written somewhere, or played as a game: whoever moves its objects without meaning an edit puts them
 * back now.
 */
export const onBeforeSceneIsRead = new Observable<Scene>();

/** Told when that is over, and the objects may move again. */
export const onAfterSceneIsRead = new Observable<Scene>();

/**
 * Whoever moves objects without meaning an edit adds a function here: it gives them the values that they have without that, and
 * answers how they get the shown ones back. Nothing else changes by it.
 */
export const previewRestorers = new Set<() => () => void>();

/** Reads the scene as the user has left it, whatever a cinematic or another preview shows at this moment. */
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

/** Told before a preview begins: it takes the values that it finds for the user's. Whoever shows others puts these back now. */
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

/** Starts a preview that goes on until it is stopped here, or the scene is written somewhere. */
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

/** How groups play by themselves. They remember how they were played last, and a game would go on like that. */
const ownPlayback = new WeakMap<AnimationGroup, { loopAnimation: boolean; speedRatio: number }>();

/** Plays groups, or these frames of them, over and over. */
export function previewAnimations(
	groups: Iterable<AnimationGroup>,
	range?: { from: number; to: number; loop?: boolean; speed?: number },
): void {
	for (const group of groups) {
		const { loopAnimation, speedRatio } = group;
		const playback = ownPlayback.get(group) ?? { loopAnimation, speedRatio };
		ownPlayback.set(group, playback);
		previewMovement(group.getScene(), group, {
			moved: group.targetedAnimations.map(({ animation, target }) => [target, animation.targetProperty]),
			start: () => (range ? group.start(range.loop ?? true, range.speed ?? 1, range.from, range.to) : group.play(true)),
			stop() {
				group.stop();
				Object.assign(group, playback);
				ownPlayback.delete(group);
			},
		});
	}
}

/** Stops groups, whoever has started them. What was only previewed gets its own values back. */
export function stopAnimations(scene: Scene, groups: Iterable<AnimationGroup> = listShown(scene, "animationGroups")): void {
	const all = [...groups];
	for (const group of all) {
		group.stop();
	}
	stopPreviewsOf(scene, all);
}

/** Whatever is being previewed gets its own values back. */
export function stopAllPreviews(scene: Scene): void {
	const scenePreviews = allPreviews.get(scene);
	if (scenePreviews && scenePreviews.previews.size > 0) {
		stopPreviewsOf(scene, [...scenePreviews.previews.keys()]);
	}
}

/** How many read a scene now: the export that follows a save begins before that save is over. */
const readers = new WeakMap<Scene, number>();

/** Before the scene is written somewhere: it is to hold what the user has made, not a moment of a preview. */
export function endPreviews(scene: Scene): void {
	readers.set(scene, (readers.get(scene) ?? 0) + 1);
	onBeforeSceneIsRead.notify(scene);
	stopAllPreviews(scene);
}

/** The scene is written, or could not be. */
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
 * What moved while the user set values by hand. The next frame took from there what he had set, so it never counted; an undo
 * would write a moment of the preview.
 */
const movedDuring = new WeakMap<object, [object: object, path: string][]>();

// An edit that is undone or redone meets the values without the preview, and changes them. The preview goes on from the next frame.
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
