import { Observable, type PlainRecord, type Scene } from "korvale";
import { type AnyCinematicKey, type Cinematic, type CinematicTrack, getLastCinematicFrame } from "korvale-editor-tools";
import { isPlaying } from "../../../tools/activity.ts";
import { isSoundNode } from "../../../tools/guards/sound.ts";
import { listen } from "../../../tools/listen.ts";
import { onCameraSwitchedObservable, onSceneClosingObservable, onSceneOpenedObservable } from "../../../tools/observables.ts";
import { shareEditedEffects } from "../../../tools/rendering/camera-effects.ts";
import { onAfterSceneIsRead, onBeforeSceneIsRead } from "../../../tools/scene/animation-preview.ts";
import { onEditedObservable, onRedoObservable, onUndoObservable, type StepSource } from "../../../tools/undoredo.ts";
import { toast } from "../../../ui/toaster.tsx";
import type { Editor } from "../../main.tsx";
import type { Clock } from "../../timeline/clock.ts";
import { RunningTime } from "../../timeline/running-time.ts";
import type { KeyOfTrack } from "../../timeline/timeline.tsx";
import { type CinematicDocument, findMissing, hasEnded, lacksParts, readCinematic, serializeCinematic } from "./document.ts";
import { CinematicPreview } from "./preview.ts";

/** A key that is edited, with its track. */
export type EditedKey = KeyOfTrack<CinematicTrack, AnyCinematicKey>;

/** What the tab shows, beside the cinematic itself. */
interface View {
	editType: "keyframes" | "curves";
	/** Pixels per frame of the timelines. */
	timelinesScale: number;
	tracksFilter: string;
	selectedTrack: CinematicTrack | null;
	editedKey: EditedKey | null;
	playing: boolean;
}

const getSound = (node: unknown) => (isSoundNode(node) ? node : null);

/** One cinematic while it is edited: its model, what the tab shows of it, and its time. */
export class CinematicSession implements Clock {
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
	/** Where the cursors are: they run on while the cinematic plays. */
	shownTime = 0;
	/** The frame at which the time will rest; null while nothing plays. */
	playingUntil: number | null = null;
	/** Counts the changes of the model, for rows that are drawn only when theirs may have changed. */
	version = 0;
	/** Told when the panes have something new to show. */
	readonly onChanged = new Observable<void>();
	readonly onTimeChanged = new Observable<number>();
	/** By how many pixels the timelines are scrolled: they are drawn anew after the curves. */
	readonly scrolled = { left: 0, top: 0 };
	/** In the edited scene. */
	preview = new CinematicPreview(this);
	/** Of all steps since the cinematic was read. */
	source: StepSource = { isOver: false };

	private _document: CinematicDocument = {
		cinematic: { name: "", framesPerSecond: 60, outputFramesPerSecond: 60, tracks: [] },
		unread: { record: {}, before: {}, tracks: [], stored: new Map() },
	};
	/** The cinematic while no scene is there to show it. */
	private _record: PlainRecord | null = null;
	/** The scene has all that the cinematic is about. */
	private _isWhole = true;
	private _timeBeforePlay = 0;
	private readonly _time = new RunningTime();
	private readonly _stops: (() => void)[] = [];
	private _isClosed = false;

	constructor(readonly editor: Editor) {}

	get document(): CinematicDocument {
		return this._document;
	}

	get cinematic(): Cinematic {
		return this._document.cinematic;
	}

	/** Null while the cinematic can't be shown. What an undo changes after the tab was closed moves nothing any more. */
	get scene(): Scene | null {
		const { scene } = this.editor.layout.preview;
		return scene && !scene.isDisposed && this._record === null && !this._isClosed ? scene : null;
	}

	// ── The file ──

	/** Takes what the file holds. Throws when that is no cinematic. */
	take(record: PlainRecord): void {
		const { scene } = this.editor.layout.preview;
		this.leave();
		if (!scene || scene.isDisposed) {
			this._record = record;
			return;
		}
		shareEditedEffects();
		const faults: string[] = [];
		this._document = readCinematic(record, scene, { getSound, tell: (fault) => void faults.push(fault) });
		this.source.isOver = true;
		this.source = { isOver: false };
		this._record = null;
		this._isWhole = faults.length === 0;
		if (!this._isWhole) {
			const { console } = this.editor.layout;
			console.warn(`The cinematic "${this.cinematic.name}" isn't whole in this scene:\n ${faults.join("\n ")}`);
			toast.warning("Parts of the cinematic can't be shown", { description: "The console names them." });
		}
		this.setView({ selectedTrack: this.cinematic.tracks[0] ?? null, editedKey: null });
	}

	/** After an edit, or with another camera, there may be what was lacking when the cinematic was read. */
	complete(): void {
		const { scene } = this;
		if (scene && !isPlaying() && !this.view.playing && (!this._isWhole || lacksParts(this._document) || hasEnded(this._document, scene))) {
			shareEditedEffects();
			if (findMissing(this._document, scene, { getSound, tell() {} })) {
				this.change();
			}
		}
	}

	/** The cinematic moves the effects of the camera that the viewport looks through. One that plays goes on as it began. */
	private _followCamera(): void {
		if (!this.view.playing) {
			this.complete();
			this.change();
			this.refreshPreview();
		}
	}

	collect(): PlainRecord {
		return this._record ?? serializeCinematic(this._document);
	}

	/** The tab is there. */
	open(): void {
		this._stops.push(
			listen(onSceneClosingObservable, () => this._outliveScene()),
			listen(onSceneOpenedObservable, () => this._record && this.take(this._record)),
			listen(onBeforeSceneIsRead, (scene) => scene === this.scene && this.preview.holdBack()),
			listen(onAfterSceneIsRead, () => this.preview.release()),
			listen(onEditedObservable, () => this.complete()),
			listen(onCameraSwitchedObservable, () => this._followCamera()),
			listen(onUndoObservable, () => this.change()),
			listen(onRedoObservable, () => this.change()),
		);
	}

	private _outliveScene(): void {
		if (this.scene) {
			const record = this.collect();
			this.leave();
			this.preview = new CinematicPreview(this);
			this._record = record;
			this.setView({ selectedTrack: null, editedKey: null });
		}
	}

	close(): void {
		this._isClosed = true;
		this.source.isOver = true;
		for (const stop of this._stops.splice(0)) {
			stop();
		}
		const wasShown = this.preview.isShown;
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

	/** The model has changed. The next frame is made of what it is now. */
	change(): void {
		this.version++;
		this.preview.dropGroup();
		this.onChanged.notify();
	}

	/** Values of one track have changed, as at each step of a drag: the shown frame follows at once. */
	follow(track: CinematicTrack): void {
		this.preview.renewTrack(track);
		this.updateTracksAtCurrentTime();
		this.onChanged.notify();
	}

	/** The scene takes the cinematic's values at a frame. Playback ends first. */
	setCurrentTime(frame: number): void {
		this.stop();
		this.preview.show(frame);
		this._setTime(frame);
	}

	updateTracksAtCurrentTime(): void {
		this.setCurrentTime(this.currentTime);
	}

	/** The cinematic animates less than before. What the shown frame still has of the rest goes back at once. */
	refreshPreview(): void {
		if (this.preview.isShown) {
			this.updateTracksAtCurrentTime();
		}
	}

	private _setTime(frame: number): void {
		this.currentTime = frame;
		this._showTime(frame);
	}

	private _showTime(frame: number): void {
		this.shownTime = frame;
		this.onTimeChanged.notify(frame);
	}

	/** The scene is as the user has made it. */
	leave(): void {
		this._endPlayback();
		this.preview.leave();
	}

	// ── Playing ──

	play(): void {
		this.complete();
		const { scene } = this;
		if (this.view.playing || !scene || this.cinematic.tracks.length === 0) {
			return;
		}
		if (isPlaying()) {
			toast.warning("A cinematic doesn't play while a game runs.");
			return;
		}
		if (this.preview.isHeldBack) {
			toast.warning("The scene is being written. Play the cinematic when that is over.");
			return;
		}
		const last = getLastCinematicFrame(this.cinematic);
		const start = Math.min(this.currentTime, last);
		this._timeBeforePlay = this.currentTime;
		this.preview.play(scene, start);
		this.playingUntil = last;
		this._time.start(scene, this.currentTime, last, (frame) => this._showTime(frame));
		this.setView({ playing: true });
	}

	/** Scene and cursor go back to where playing began. */
	stop(): void {
		if (this.view.playing) {
			this._endPlayback();
			this.complete();
			this.preview.show(this._timeBeforePlay);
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
		this._showTime(this.currentTime);
		this.preview.endPlaying();
		this.onChanged.notify();
	}
}
