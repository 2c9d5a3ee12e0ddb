import type { Animation, Scene } from "korvale";
import { isDisposed } from "../../../tools/disposed.ts";
import { isScene } from "../../../tools/guards/scene.ts";
import { previewMovement, stopPreviewsOf } from "../../../tools/scene/animation-preview.ts";
import type { AnimatedObject } from "../../edits/animation-tracks.ts";
import { fitsTrack } from "../../timeline/animated-value.ts";
import { RunningTime } from "../../timeline/running-time.ts";

/** The scene in which the object lives, which may be that of a running game; null once either has ended. */
export function getSceneOf(object: AnimatedObject): Scene | null {
	const scene = isScene(object) ? object : (object as AnimatedObject & { getScene(): Scene }).getScene(); // nodes and particle systems
	return isDisposed(scene) || isDisposed(object) ? null : scene;
}

/** The tracks that can be applied to this object. */
const getFittingTracks = (object: AnimatedObject): Animation[] =>
	object.animations.filter((track) => track.getKeys().length > 0 && fitsTrack(object, track));

export const getLastFrame = (object: AnimatedObject): number =>
	object.animations.reduce((last, track) => Math.max(last, track.getHighestFrame()), 0);

/** Gives the object the values of all tracks at a frame, synchronously: a save may come next. */
export function showFrame(object: AnimatedObject, frame: number): void {
	const scene = getSceneOf(object);
	// A game may move it, too.
	scene?.stopAnimation(object);
	const running = scene?.beginDirectAnimation(object, getFittingTracks(object), frame, frame);
	running?.goToFrame(frame);
	running?.stop();
}

/**
 * Plays all tracks of an object, and stays at the last key until it is stopped. This is no edit: however it ends, the object
 * returns to its previous values.
 */
export class Playback {
	readonly end: number;
	private readonly _time = new RunningTime();
	private readonly _scene: Scene | null;

	constructor(
		readonly object: AnimatedObject,
		/** Where the time was before. */
		readonly start: number,
		show: (frame: number) => void,
		/** Called however playback ends; saves and cinematics end it, too. */
		private readonly _tellEnd: () => void,
	) {
		const scene = getSceneOf(object);
		this._scene = scene;
		this.end = getLastFrame(object);
		if (!scene) {
			return;
		}
		const from = start < this.end ? start : 0;
		const tracks = getFittingTracks(object);
		previewMovement(scene, this, {
			moved: tracks.map(({ targetProperty }) => [object, targetProperty]),
			start: () => {
				scene.stopAnimation(object);
				scene.beginDirectAnimation(object, tracks, from, this.end);
				this._time.start(scene, from, this.end, show);
			},
			stop: () => this._end(),
		});
	}

	stop(): void {
		// The object may have been disposed with a model whose file has changed.
		if (this._scene && !isDisposed(this._scene)) {
			stopPreviewsOf(this._scene, [this]);
		} else {
			this._end();
		}
	}

	private _end(): void {
		this._time.stop();
		getSceneOf(this.object)?.stopAnimation(this.object);
		this._tellEnd();
	}
}
