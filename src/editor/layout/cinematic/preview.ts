import type { Scene } from "korvale";
import { type Cinematic, type CinematicAnimationGroup, type CinematicTrack, generateCinematicAnimationGroup } from "korvale-editor-tools";
import { listen } from "../../../tools/listen.ts";
import { onSceneClosingObservable } from "../../../tools/observables.ts";
import { shareEditedEffects } from "../../../tools/rendering/camera-effects.ts";
import { onBeforePreview, previewRestorers, shownCinematic, stopAllPreviews } from "../../../tools/scene/animation-preview.ts";
import { onBeforeStepObservable, onEditedObservable } from "../../../tools/undoredo.ts";
import { AnimatedState, type Pose } from "./animated-state.ts";

/** This many milliseconds after the last new frame, the inspector shows the values, and the cinematic's animation group is disposed. */
const rest = 300;

/** The session of the cinematic that is shown. */
interface Owner {
	readonly cinematic: Cinematic;
	/** Null while the cinematic can't be shown. */
	readonly scene: Scene | null;
	stop(): void;
	leave(): void;
}

/** Each scene can only preview a single cinematic: two would take each other's frames for the user's values. */
const animatedState = new AnimatedState();
let activePreview: CinematicPreview | null = null;

// Also for steps that are undone after the tab was closed, since they were made while a frame was shown.
onBeforeStepObservable.add(() => {
	activePreview?.owner.stop();
	animatedState.beginStep();
});
onEditedObservable.add(({ step, isAside }) => {
	if (activePreview?.isPlaying) {
		return; // everything that moves is the cinematic's doing
	}
	if (step && !isAside) {
		animatedState.follow(step);
	} else {
		animatedState.endStep();
	}
});
// Two previews of the same object would take each other's values for the user's.
onBeforePreview.add(() => activePreview?.owner.leave());
previewRestorers.add(() => animatedState.visitRest(activePreview?.isPlaying ?? false));
shownCinematic.findNameFor = (object) => (activePreview && animatedState.isChanged(object) ? activePreview.owner.cinematic.name : null);
onSceneClosingObservable.add(() => {
	activePreview?.owner.leave();
	animatedState.forget();
});

/** Shows a cinematic in the edited scene: a single frame, playback, or the frames of a video. */
export class CinematicPreview {
	private _frame = 0;
	private _group: CinematicAnimationGroup | null = null;
	private _restTimer: ReturnType<typeof setTimeout> | undefined;
	/** Restores the engine settings that playback has changed; null while nothing plays. */
	private _freeEngine: (() => void) | null = null;
	private _wasShown = false;
	private _isHeldBack = false;
	/** A frame to be shown once the scene may be changed again. */
	private _isDue = false;
	/** Null while no video is drawn. */
	private _video: { stop(): void; bringBack: (() => void) | null } | null = null;

	constructor(readonly owner: Owner) {}

	/** The scene shows a frame of this cinematic. */
	get isShown(): boolean {
		return activePreview === this && animatedState.isShown;
	}

	get isPlaying(): boolean {
		return this._freeEngine !== null;
	}

	/** The scene is being saved or exported, so no frame may be shown. */
	get isHeldBack(): boolean {
		return this._isHeldBack;
	}

	holdBack(): void {
		if (this._video) {
			// Its bodies fall on from where they are.
			this._video.bringBack ??= animatedState.visitRest(false);
			this._isHeldBack = true;
			return;
		}
		this.owner.stop();
		this._isDue ||= this.isShown;
		this.leave();
		this._isHeldBack = true;
	}

	release(): void {
		const { _isDue: isDue } = this;
		this._isHeldBack = this._isDue = false;
		this._video?.bringBack?.();
		if (this._video) {
			this._video.bringBack = null;
		}
		if (isDue) {
			this.show(this._frame, true);
		}
	}

	/** `isSame`: the cursor is there already, so what was set by hand since it came is still shown. */
	show(frame: number, isSame = false): void {
		const { scene, cinematic } = this.owner;
		if (!scene) {
			return;
		}
		this._frame = frame;
		if (this._isHeldBack) {
			this._isDue = true;
			if (!isSame) {
				animatedState.arrive();
			}
			return;
		}
		if (cinematic.tracks.length === 0) {
			this.leave();
			return;
		}
		const group = this._getGroup(scene);
		animatedState.settle();
		if (!isSame) {
			animatedState.arrive();
		}
		group.goToFrame(frame);
		animatedState.switchObjects(cinematic, frame);
		animatedState.showPoses();
		animatedState.remember();
		clearTimeout(this._restTimer);
		this._restTimer = setTimeout(() => {
			this.dropGroup();
			onEditedObservable.notify({ isShown: false });
		}, rest);
	}

	/** What was set by hand since the cursor came to the shown frame. */
	findPose(object: object, path: string): Pose | null {
		return this.isShown && !this.isPlaying ? animatedState.findPose(object, path) : null;
	}

	/** Restores the user's values in the scene. */
	leave(): void {
		this.dropGroup();
		if (activePreview === this) {
			animatedState.rest();
			activePreview = null;
		}
	}

	/** The cinematic has changed: the next frame is created from its new state. */
	dropGroup(): void {
		clearTimeout(this._restTimer);
		this._group?.dispose();
		this._group = null;
	}

	/** The same after values of one track have changed, as at each step of a drag. */
	renewTrack(track: CinematicTrack): void {
		if (!this._group?.renew(track)) {
			this.dropGroup();
		}
	}

	/**
	 * The cinematic as an animation group of the engine. It is built without the preview, since values that haven't been animated
	 * yet must be the user's.
	 */
	private _getGroup(scene: Scene): CinematicAnimationGroup {
		if (!this._group) {
			this._activate(scene);
			this._group = this._takeGroup(scene);
			this._group.start(false, 1, 0).pause();
		}
		return this._group;
	}

	/** Creates the group and removes it from the scene's list, so that no save finds it. */
	private _takeGroup(scene: Scene, options?: { ignoreSounds?: boolean }): CinematicAnimationGroup {
		shareEditedEffects();
		const { cinematic } = this.owner;
		const group = generateCinematicAnimationGroup(cinematic, scene, options);
		scene.removeAnimationGroup(group);
		animatedState.take(group, cinematic);
		return group;
	}

	private _activate(scene: Scene): void {
		stopAllPreviews(scene);
		if (activePreview !== this) {
			activePreview?.owner.leave();
			activePreview = this;
		}
		animatedState.rest();
	}

	/** From here on, the engine's own loop advances it. */
	play(scene: Scene, start: number): void {
		const { cinematic } = this.owner;
		this.dropGroup();
		const group = this._getGroup(scene);
		animatedState.releaseBodies(scene);
		group.start(false, 1, start).goToFrame(start);
		animatedState.switchObjects(cinematic, start, false);
		animatedState.remember();
		const engine = scene.getEngine();
		const limit = engine.maxFPS;
		this._freeEngine = () => {
			engine.maxFPS = limit;
		};
		engine.maxFPS = cinematic.outputFramesPerSecond || 60;
	}

	/** Everything is as the user has made it. */
	endPlaying(): void {
		this._freeEngine?.();
		this._freeEngine = null;
		this.dropGroup();
		this._comeToRest();
	}

	private _comeToRest(): void {
		animatedState.holdBodies();
		// Changes since then come from the cinematic, not from the user.
		animatedState.remember();
		animatedState.rest();
	}

	/** The scene's next frame shows this one of the cinematic. Then physics, events and all else go on as during playback. */
	beginRendering(scene: Scene, frame: number): void {
		this.owner.stop();
		this._wasShown = this.isShown;
		this.dropGroup();
		this._activate(scene);
		const group = this._takeGroup(scene, { ignoreSounds: true });
		this._group = group;
		animatedState.releaseBodies(scene);
		group.start(false, 1, frame).goToFrame(frame);
		animatedState.switchObjects(this.owner.cinematic, frame, false);
		this._video = { stop: listen(scene.onAfterRenderObservable, () => animatedState.remember()), bringBack: null };
	}

	endRendering(): void {
		if (!this._video) {
			return;
		}
		this._video.stop();
		this._video = null;
		this.dropGroup();
		this._comeToRest();
		if (this._wasShown) {
			this.show(this._frame, true);
		}
	}
}
