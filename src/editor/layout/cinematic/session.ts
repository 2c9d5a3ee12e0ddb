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
import { getCurve, getKeyLists } from "./keys.ts";
import { CinematicPreview } from "./preview.ts";

/** A key that is edited, with its track. */
export type EditedKey = KeyOfTrack<CinematicTrack, AnyCinematicKey>;

/** The state of the tab, apart from the cinematic itself. */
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

/** One cinematic that is being edited: its data, the state of the tab, and the current time. */
export class CinematicSession implements Clock {
	view: View = {
		editType: "keyframes",
		timelinesScale: 1,
		tracksFilter: "",
		selectedTrack: null,
		editedKey: null,
		playing: false,
	};
	/** In frames. Not part of the view, since only the cursors move during playback. */
	currentTime = 0;
	/** The position of the cursors, which move during playback. */
	shownTime = 0;
	/** The frame at which playback will end; null while nothing plays. */
	playingUntil: number | null = null;
	/** Counts the changes of the data, so that rows are only redrawn when theirs may have changed. */
	version = 0;
	/** Notified when the panes must be redrawn. */
	readonly onChanged = new Observable<void>();
	readonly onTimeChanged = new Observable<number>();
	/** The scroll position of the timelines in pixels, to restore it after the curves were shown. */
	readonly scrolled = { left: 0, top: 0 };
	/** In the edited scene. */
	preview = new CinematicPreview(this);
	/** The source of all undo steps since the cinematic was read. */
	source: StepSource = { isOver: false };

	private _document: CinematicDocument = {
		cinematic: { name: "", framesPerSecond: 60, outputFramesPerSecond: 60, tracks: [] },
		unread: { record: {}, before: {}, tracks: [], stored: new Map() },
	};
	/** Holds the cinematic while there is no scene to show it. */
	private _record: PlainRecord | null = null;
	/** The scene contains all objects of the cinematic. */
	private _isWhole = true;
	private _timeBeforePlay = 0;
	private readonly _time = new RunningTime();
	private readonly _stops: (() => void)[] = [];
	private _isClosed = false;
	private _hasShown = false;

	constructor(readonly editor: Editor) {}

	get document(): CinematicDocument {
		return this._document;
	}

	get cinematic(): Cinematic {
		return this._document.cinematic;
	}

	/** Null while the cinematic can't be shown. After the tab was closed, undo steps no longer affect the scene. */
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
			console.warn(`The cinematic "${this.cinematic.name}" is incomplete in this scene:\n ${faults.join("\n ")}`);
			toast.warning("Parts of the cinematic can't be shown", { description: "See the console." });
		}
		this.setView({ selectedTrack: this.cinematic.tracks[0] ?? null, editedKey: null });
	}

	/** After an edit or a change of camera, objects may exist that were missing when the cinematic was read. */
	complete(): void {
		const { scene } = this;
		if (scene && !isPlaying() && !this.view.playing && (!this._isWhole || lacksParts(this._document) || hasEnded(this._document))) {
			shareEditedEffects();
			if (findMissing(this._document, scene, { getSound, tell() {} })) {
				this.change();
			}
		}
	}

	/** The cinematic animates the effects of the viewport's camera. During playback, the camera at its start is kept. */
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

	/** Shows the fields of a key, and its track in the curves. */
	editKey(editedKey: EditedKey): void {
		this.setView({ editedKey, selectedTrack: editedKey.track });
	}

	/** The data has changed: the next frame is created from its new state. */
	change(): void {
		this.version++;
		this._forgetRemoved();
		this.preview.dropGroup();
		this.onChanged.notify();
	}

	/** Edits of a track or key that isn't there any more would change nothing. */
	private _forgetRemoved(): void {
		const { tracks } = this.cinematic;
		const { selectedTrack, editedKey } = this.view;
		if (selectedTrack && !tracks.includes(selectedTrack)) {
			this.view.selectedTrack = null;
		}
		// Curves also show keys that are only suggested.
		const listKeys = (track: CinematicTrack) => [...getKeyLists(track).flat(), ...(getCurve(track)?.keys ?? [])];
		if (editedKey && !(tracks.includes(editedKey.track) && listKeys(editedKey.track).includes(editedKey.key))) {
			this.view.editedKey = null;
		}
	}

	/** Values of one track have changed, as in each step of a drag: updates the shown frame at once. */
	follow(track: CinematicTrack): void {
		this.preview.renewTrack(track);
		this.updateTracksAtCurrentTime();
		this.onChanged.notify();
	}

	/** Shows a frame of the cinematic in the scene. This stops playback first. */
	setCurrentTime(frame: number): void {
		this.stop();
		this.preview.show(frame);
		this._hasShown = true;
		this._setTime(frame);
	}

	updateTracksAtCurrentTime(): void {
		this.setCurrentTime(this.currentTime);
	}

	/** Its tab comes to the front. Meanwhile the scene may have shown another cinematic, or an animation. */
	comeToFront(): void {
		if (this._hasShown && this.scene && !isPlaying() && !this.preview.isShown) {
			this.updateTracksAtCurrentTime();
		}
	}

	/** The cinematic or what it shows has changed: shows the frame anew, with what was set by hand since the cursor came there. */
	refreshPreview(): void {
		if (this.preview.isShown) {
			this.stop();
			this.preview.show(this.currentTime, true);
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

	/** Restores the user's values in the scene. */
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
			toast.warning("The scene is being saved. Play the cinematic afterwards.");
			return;
		}
		const last = getLastCinematicFrame(this.cinematic);
		const start = this.currentTime < last - 0.5 ? this.currentTime : 0;
		this._timeBeforePlay = this.currentTime;
		this.preview.play(scene, start);
		this.playingUntil = last;
		this._time.start(scene, start, last, (frame) => this._showTime(frame));
		this.setView({ playing: true });
	}

	/** Scene and cursor return to where playback has started. */
	stop(): void {
		if (this.view.playing) {
			this._endPlayback();
			this.complete();
			this.preview.show(this._timeBeforePlay, true);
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
