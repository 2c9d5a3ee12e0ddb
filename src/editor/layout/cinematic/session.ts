import { Observable, type PlainRecord, type Scene } from "korvale";
import {
	type AnyCinematicKey,
	type Cinematic,
	type CinematicAnimationGroup,
	type CinematicTrack,
	generateCinematicAnimationGroup,
	setDefaultRenderingPipelineRef,
	setMotionBlurPostProcessRef,
	setSSAO2RenderingPipelineRef,
	setSSRRenderingPipelineRef,
	setVLSPostProcessRef,
} from "korvale-editor-tools";
import { isSoundNode } from "../../../tools/guards/sound.ts";
import { clearTimeout, setTimeout } from "../../../tools/load-time-timers.ts";
import { onSceneClosingObservable, onSceneOpenedObservable } from "../../../tools/observables.ts";
import { getDefaultRenderingPipeline } from "../../../tools/rendering/default-pipeline.ts";
import { getVLSPostProcess } from "../../../tools/rendering/light-scattering.ts";
import { getMotionBlurPostProcess } from "../../../tools/rendering/motion-blur.ts";
import { getSSAO2RenderingPipeline } from "../../../tools/rendering/ssao.ts";
import { getSSRRenderingPipeline } from "../../../tools/rendering/ssr.ts";
import { onAfterSceneIsRead, onBeforeSceneIsRead } from "../../../tools/scene/tried-animations.ts";
import {
	isUndoRedoEnabled,
	onBeforeStepObservable,
	onEditedObservable,
	onRedoObservable,
	onUndoObservable,
} from "../../../tools/undoredo.ts";
import { toast } from "../../../ui/toaster.tsx";
import type { Editor } from "../../main.tsx";
import { RunningTime } from "../../timeline/running-time.ts";
import { type Film, findMissing, readFilm, serializeCinematic } from "./film-file.ts";
import { getTimelineLength } from "./keys.ts";
import { Stage } from "./stage.ts";

/** A key that is edited, with its track. */
export interface EditedKey {
	key: AnyCinematicKey;
	track: CinematicTrack;
}

/** What the tab shows, beside the film itself. */
interface View {
	editType: "keyframes" | "curves";
	/** Pixels per frame of the timelines. */
	timelinesScale: number;
	tracksFilter: string;
	selectedTrack: CinematicTrack | null;
	editedKey: EditedKey | null;
	playing: boolean;
}

/** Milliseconds after the last new picture. Then the inspector shows its values, and the film's group is let go. */
const rest = 300;

/** Hands the effects of the edited scene to the runtime package: tracks may move them. */
export function shareEditedEffects(): void {
	setDefaultRenderingPipelineRef(getDefaultRenderingPipeline());
	setSSAO2RenderingPipelineRef(getSSAO2RenderingPipeline());
	setSSRRenderingPipelineRef(getSSRRenderingPipeline());
	setMotionBlurPostProcessRef(getMotionBlurPostProcess());
	setVLSPostProcessRef(getVLSPostProcess());
}

const getSound = (node: unknown) => (isSoundNode(node) ? node : null);

/** The edited scene has one, and a single film on it: two would take each other's pictures for what the user has made. */
const stage = new Stage();
let onStage: CinematicSession | null = null;

// Also for steps that are undone when the tab is closed: they were made on a picture of its film.
onBeforeStepObservable.add(() => {
	onStage?.stop();
	stage.beginStep();
});
onEditedObservable.add(({ step, isAside }) => {
	if (onStage?.view.playing) {
		return; // everything that moves is the film's doing
	}
	if (step && !isAside) {
		stage.follow(step);
	} else {
		stage.endStep();
	}
});
onSceneClosingObservable.add(() => {
	onStage?.leave();
	stage.forget();
});

/** One film while it is edited: its model, its time, and its picture in the edited scene. */
export class CinematicSession {
	view: View = {
		editType: "keyframes",
		timelinesScale: 1,
		tracksFilter: "",
		selectedTrack: null,
		editedKey: null,
		playing: false,
	};
	/** In frames. Not in the view: while it runs, only the cursors move. */
	currentTime = 0;
	/** The frame at which the time will rest; null while nothing plays. */
	playingUntil: number | null = null;
	/** Counts the changes of the model, for rows that are drawn only when theirs may have changed. */
	version = 0;
	/** Told when the panes have something new to show. */
	readonly onChanged = new Observable<void>();
	readonly onTimeChanged = new Observable<number>();

	private _film: Film = {
		cinematic: { name: "", framesPerSecond: 60, outputFramesPerSecond: 60, tracks: [] },
		unread: { tracks: [], stored: new Map() },
	};
	/** The film while no scene is there to show it. */
	private _record: PlainRecord | null = null;
	/** The scene has all that the film is about. */
	private _isWhole = true;
	private _group: CinematicAnimationGroup | null = null;
	private _restTimer: ReturnType<typeof setTimeout> | undefined;
	private _timeBeforePlay = 0;
	private _wasShown = false;
	private _limitBeforePlay: number | undefined;
	private readonly _time = new RunningTime();
	private readonly _stops: (() => void)[] = [];
	private _isClosed = false;
	/** Somebody writes the scene: no picture may come into it. One that is due comes afterwards. */
	private _isSceneRead = false;
	private _isPictureDue = false;

	constructor(readonly editor: Editor) {}

	get cinematic(): Cinematic {
		return this._film.cinematic;
	}

	get isClosed(): boolean {
		return this._isClosed;
	}

	/** The scene shows a picture of this film. */
	private get _isShown(): boolean {
		return onStage === this && stage.isShown;
	}

	/** Null while the film can't be shown. What an undo changes after the tab was closed moves nothing any more. */
	get scene(): Scene | null {
		const { scene } = this.editor.layout.preview;
		return scene && !scene.isDisposed && this._record === null && !this._isClosed ? scene : null;
	}

	// ── The file ──

	/** Takes what the file holds. Throws when that is no film. */
	take(record: PlainRecord): void {
		const { scene } = this.editor.layout.preview;
		this.leave();
		if (!scene || scene.isDisposed) {
			this._record = record;
			return;
		}
		shareEditedEffects();
		const faults: string[] = [];
		this._film = readFilm(record, scene, { getSound, tell: (fault) => void faults.push(fault) });
		this._record = null;
		this._isWhole = faults.length === 0;
		if (!this._isWhole) {
			const { console } = this.editor.layout;
			console.warn(`The cinematic "${this.cinematic.name}" isn't whole in this scene:\n ${faults.join("\n ")}`);
			toast.warning("Parts of the cinematic can't be shown", { description: "The console names them." });
		}
		this.setView({ selectedTrack: this.cinematic.tracks[0] ?? null, editedKey: null });
	}

	/** After an edit, the scene may have what it lacked when the film was read. */
	private _complete(): void {
		const { scene } = this;
		if (scene && !this._isWhole && !this.view.playing) {
			shareEditedEffects();
			if (findMissing(this._film, scene, { getSound, tell() {} })) {
				this.change();
			}
		}
	}

	collect(): PlainRecord {
		if (this._record) {
			return this._record;
		}
		shareEditedEffects();
		return serializeCinematic(this._film);
	}

	/** The tab is there. */
	open(): void {
		const listen = <T>(observable: Observable<T>, listener: (value: T) => void) => {
			const observer = observable.add(listener);
			this._stops.push(() => observable.remove(observer));
		};
		listen(onSceneClosingObservable, () => {
			if (this.scene) {
				const record = this.collect();
				this.leave();
				this._isSceneRead = this._isPictureDue = false;
				this._record = record;
				this.setView({ selectedTrack: null, editedKey: null });
			}
		});
		listen(onSceneOpenedObservable, () => this._record && this.take(this._record));
		listen(onBeforeSceneIsRead, (scene) => {
			if (scene === this.scene) {
				this.stop();
				this._isPictureDue ||= this._isShown;
				this.leave();
				this._isSceneRead = true;
			}
		});
		listen(onAfterSceneIsRead, () => {
			this._isSceneRead = false;
			if (this._isPictureDue) {
				this._isPictureDue = false;
				this.updateTracksAtCurrentTime();
			}
		});
		listen(onEditedObservable, () => this._complete());
		for (const observable of [onUndoObservable, onRedoObservable]) {
			listen(observable, () => this.change());
		}
	}

	close(): void {
		this._isClosed = true;
		for (const stop of this._stops.splice(0)) {
			stop();
		}
		const wasShown = this._isShown;
		this.leave();
		if (wasShown) {
			onEditedObservable.notify({ isShown: false });
		}
	}

	// ── What is shown ──

	setView(change: Partial<View>): void {
		Object.assign(this.view, change);
		this.onChanged.notify();
	}

	/** The model has changed. The next picture is made of what it is now. */
	change(): void {
		this.version++;
		this._dropGroup();
		this.onChanged.notify();
	}

	/** Values of one track have changed, as at each step of a drag: its picture follows at once. */
	follow(track: CinematicTrack): void {
		if (!this._group?.renew(track)) {
			this._dropGroup();
		}
		this.updateTracksAtCurrentTime();
		this.onChanged.notify();
	}

	/** The scene takes the film's values at a frame. Playback ends first. */
	setCurrentTime(frame: number): void {
		this.stop();
		this.showFrame(frame);
		this._setTime(frame);
	}

	updateTracksAtCurrentTime(): void {
		this.setCurrentTime(this.currentTime);
	}

	/** The film moves less than before. What a picture still shows of the rest goes back at once. */
	renewPicture(): void {
		if (this._isShown) {
			this.updateTracksAtCurrentTime();
		}
	}

	private _setTime(frame: number): void {
		this.currentTime = frame;
		this.onTimeChanged.notify(frame);
	}

	/** For pictures of a video as well: those are shown and remembered like any other. */
	showFrame(frame: number): void {
		const { scene } = this;
		if (!scene) {
			return;
		}
		if (this._isSceneRead) {
			this._isPictureDue = true;
			return;
		}
		if (this.cinematic.tracks.length === 0) {
			this.leave();
			return;
		}
		const group = this._getGroup(scene);
		stage.settle();
		group.goToFrame(frame);
		stage.switchObjects(this.cinematic, frame);
		stage.remember();
		clearTimeout(this._restTimer);
		this._restTimer = setTimeout(() => {
			if (!this.view.playing) {
				this._dropGroup();
				onEditedObservable.notify({ isShown: false });
			}
		}, rest);
	}

	/** The film as the engine shows it. Made at rest: what groups have not moved yet is as the user left it. */
	private _getGroup(scene: Scene): CinematicAnimationGroup {
		if (!this._group) {
			this._enterStage();
			this._group = this.makeGroup(scene);
			stage.take(this._group, this.cinematic);
			this._group.start(false, 1, 0).pause();
		}
		return this._group;
	}

	/** Leaves the scene's list, so that no save finds it. Whoever makes one disposes it. */
	makeGroup(scene: Scene, options?: { ignoreSounds?: boolean }): CinematicAnimationGroup {
		shareEditedEffects();
		const group = generateCinematicAnimationGroup(this.cinematic, scene, options);
		scene.removeAnimationGroup(group);
		return group;
	}

	private _enterStage(): void {
		if (onStage !== this) {
			onStage?.leave();
			onStage = this;
		}
		stage.rest();
	}

	private _dropGroup(): void {
		clearTimeout(this._restTimer);
		this._group?.dispose();
		this._group = null;
	}

	/** The scene is as the user has made it. */
	leave(): void {
		this._endPlayback();
		this._dropGroup();
		if (onStage === this) {
			stage.rest();
			onStage = null;
		}
	}

	// ── Playing ──

	play(): void {
		const { scene } = this;
		const engine = scene?.getEngine();
		if (this.view.playing || !scene || !engine || this.cinematic.tracks.length === 0) {
			return;
		}
		if (!isUndoRedoEnabled()) {
			toast.warning("A cinematic doesn't play while a game runs.");
			return;
		}
		if (this._isSceneRead) {
			toast.warning("The scene is being written. Play the cinematic when that is over.");
			return;
		}
		const last = getTimelineLength(this.cinematic);
		const start = Math.min(this.currentTime, last);
		this._dropGroup();
		const group = this._getGroup(scene);
		stage.releaseBodies(scene);
		this._timeBeforePlay = this.currentTime;
		group.start(false, 1, start).goToFrame(start);
		stage.switchObjects(this.cinematic, start, false);
		stage.remember();
		clearTimeout(this._restTimer);
		this._limitBeforePlay = engine.maxFPS;
		engine.maxFPS = this.cinematic.outputFramesPerSecond || 60;
		this.playingUntil = last;
		this._time.start(scene, this.currentTime, last, (frame) => this.onTimeChanged.notify(frame));
		this.setView({ playing: true });
	}

	/** Scene and cursor go back to where playing began. */
	stop(): void {
		if (this.view.playing) {
			this._endPlayback();
			this.showFrame(this._timeBeforePlay);
			this._setTime(this._timeBeforePlay);
		}
	}

	private _endPlayback(): void {
		if (!this.view.playing) {
			return;
		}
		this.view.playing = false;
		this.playingUntil = null;
		this._time.stop();
		this.onTimeChanged.notify(this.currentTime);
		this._dropGroup();
		stage.holdBodies();
		// What has moved since is the film's doing, not the user's.
		stage.remember();
		stage.rest();
		const engine = this.editor.layout.preview.engine;
		if (engine) {
			engine.maxFPS = this._limitBeforePlay;
		}
		this.onChanged.notify();
	}

	// ── Rendering ──

	/** Bodies fall and events happen from the first frame on, as while it plays. The result shows a frame for the next picture. */
	beginRendering(scene: Scene): (frame: number) => void {
		this.stop();
		this._wasShown = this._isShown;
		this._dropGroup();
		this._enterStage();
		const group = this.makeGroup(scene, { ignoreSounds: true });
		this._group = group;
		stage.take(group, this.cinematic);
		stage.releaseBodies(scene);
		group.start(false, 1, 0);
		return (frame) => {
			group.goToFrame(frame);
			stage.switchObjects(this.cinematic, frame, false);
		};
	}

	endRendering(): void {
		this._dropGroup();
		stage.holdBodies();
		stage.remember();
		stage.rest();
		if (this._wasShown) {
			this.showFrame(this.currentTime);
		}
	}
}
