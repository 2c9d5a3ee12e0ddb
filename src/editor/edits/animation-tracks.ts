import { Animation, type AnimationKey } from "korvale";
import { getAnimationTypeForObject } from "korvale-editor-tools";
import { registerUndoRedo } from "../../tools/undoredo.ts";
import { copyValue, fitsTrack, readAnimatedValue, rotateByEulerAngles } from "../timeline/animated-value.ts";
import { framesPerSecond } from "../timeline/frames.ts";
import { runListedEdit, tellFollowers } from "./edit.ts";
import { removeFrom, takeOutOf } from "./list-order.ts";

// Tracks are the engine's own animations of an object, each with the live list of its keys. Nothing else knows of them.

/** What has a list of tracks: a node, the scene, a particle system. */
export interface AnimatedObject {
	animations: Animation[];
}

/** Keys on the same frame keep their order: that in `before`, or else the present one. */
export function sortKeys(track: Animation, before: readonly AnimationKey[] = []): void {
	const indices = new Map(before.map((key, index) => [key, index]));
	const indexOf = (key: AnimationKey) => indices.get(key) ?? 0;
	track.getKeys().sort((a, b) => a.frame - b.frame || indexOf(a) - indexOf(b));
}

/** Adds a track for one more property. Its value stays the same until a key is changed. */
export function addTrack(object: AnimatedObject, path: string): void {
	const rotateBack = rotateByEulerAngles(object, path);
	const value = readAnimatedValue(object, path);
	rotateBack();
	const type = getAnimationTypeForObject(value)!; // the caller has checked that it can be animated
	const track = new Animation(path, path, framesPerSecond, type, Animation.ANIMATIONLOOPMODE_RELATIVE);
	track.setKeys([0, framesPerSecond].map((frame) => ({ frame, value: copyValue(value) })));
	let undoRotation = () => {};
	runListedEdit({
		objects: [object],
		redo: () => {
			undoRotation = rotateByEulerAngles(object, path);
			object.animations.push(track);
		},
		undo: () => {
			removeFrom(object.animations, [track]);
			undoRotation();
		},
	});
}

export function removeTrack(object: AnimatedObject, track: Animation): void {
	let putBack = () => {};
	runListedEdit({
		objects: [object],
		redo: () => {
			putBack = takeOutOf(object.animations, new Set([track]));
		},
		undo: () => putBack(),
	});
}

/**
 * Adds keys with the present values to those tracks that have none on this frame. `shownTime`: there, the user has posed the object.
 * Keys that exist then take the values that differ from those of the animation.
 */
export function addKeys(object: AnimatedObject, tracks: readonly Animation[], frame: number, shownTime?: number): void {
	const added: { track: Animation; key: AnimationKey }[] = [];
	const changed: { key: AnimationKey; before: unknown; after: unknown }[] = [];
	for (const track of tracks.filter((track) => fitsTrack(object, track))) {
		const value = copyValue(readAnimatedValue(object, track.targetProperty));
		const key = track.getKeys().find((key) => key.frame === frame);
		if (!key) {
			added.push({ track, key: { frame, value } });
		} else if (shownTime !== undefined && JSON.stringify(track.evaluate(shownTime)) !== JSON.stringify(value)) {
			changed.push({ key, before: key.value, after: value });
		}
	}
	if (added.length + changed.length === 0) {
		return;
	}
	runListedEdit({
		objects: [object],
		redo: () => {
			for (const { track, key } of added) {
				track.getKeys().push(key);
				sortKeys(track);
			}
			for (const { key, after } of changed) {
				key.value = after;
			}
		},
		undo: () => {
			for (const { track, key } of added) {
				removeFrom(track.getKeys(), [key]);
				sortKeys(track);
			}
			for (const { key, before } of changed) {
				key.value = before;
			}
		},
	});
}

export function removeKey(object: AnimatedObject, track: Animation, key: AnimationKey): void {
	let putBack = () => {};
	runListedEdit({
		objects: [object],
		redo: () => {
			putBack = takeOutOf(track.getKeys(), new Set([key]));
		},
		undo: () => putBack(),
	});
}

/** Keys that are dragged together. They follow the pointer at once; tracks are sorted and the undo step is recorded at the end. */
export class KeysMove {
	/** The tracks on which they stand, each with its keys in their order. */
	private readonly _before: Map<Animation, AnimationKey[]>;
	private readonly _starts: Map<AnimationKey, number>;

	constructor(
		private readonly _object: AnimatedObject,
		keys: readonly AnimationKey[],
	) {
		this._starts = new Map(keys.map((key) => [key, key.frame]));
		const tracks = _object.animations.filter((track) => track.getKeys().some((key) => this._starts.has(key)));
		this._before = new Map(tracks.map((track) => [track, [...track.getKeys()]]));
	}

	/** `toFrame` returns the new frame of a key from the one on which it stood. */
	move(toFrame: (start: number) => number): void {
		for (const [key, start] of this._starts) {
			key.frame = toFrame(start);
		}
	}

	finish(): void {
		const ends = new Map([...this._starts.keys()].map((key) => [key, key.frame]));
		const apply = (frames: ReadonlyMap<AnimationKey, number>) => {
			for (const [key, frame] of frames) {
				key.frame = frame;
			}
			for (const [track, before] of this._before) {
				sortKeys(track, before);
			}
		};
		apply(ends);
		registerUndoRedo({ objects: [this._object], redo: () => apply(ends), undo: () => apply(this._starts) });
	}

	cancel(): void {
		this.move((start) => start);
	}
}

/** Adds tracks from a file. Like all imports, this can't be undone. */
export function appendTracks(object: AnimatedObject, tracks: readonly Animation[]): void {
	for (const track of tracks) {
		sortKeys(track);
		rotateByEulerAngles(object, track.targetProperty);
	}
	object.animations.push(...tracks);
	tellFollowers(object);
}
