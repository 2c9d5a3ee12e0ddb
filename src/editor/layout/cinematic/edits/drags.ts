import type { AnyCinematicKey, CinematicTrack } from "korvale-editor-tools";
import { toWholeFrame } from "../../../timeline/frames.ts";
import { getCurve, getKeyFrame, getKeyLists, setKeyFrame, sortKeys } from "../keys.ts";
import type { CinematicSession } from "../session.ts";
import { editCinematic } from "./edit.ts";
import { moveMissingKeys } from "./missing-keys.ts";

/** The dragged keys: the pressed one, or with Shift also all later ones on all tracks, including volume and weights. */
function getMovedKeys({ cinematic: { tracks } }: CinematicSession, pressed: AnyCinematicKey, isAll: boolean): AnyCinematicKey[] {
	return isAll
		? tracks
				.flatMap(getKeyLists)
				.flat()
				.filter((key) => getKeyFrame(key) >= getKeyFrame(pressed))
		: [pressed];
}

/** Drags keys along the timelines. They follow the pointer at once; at the end they are sorted, and the undo step is recorded. */
export class KeysMove {
	private readonly _starts: Map<AnyCinematicKey, number>;
	private readonly _first: number;
	private _frames = 0;

	constructor(
		private readonly _session: CinematicSession,
		pressed: AnyCinematicKey,
		private readonly _isAll: boolean,
	) {
		if (_isAll) {
			_session.complete();
		}
		this._first = getKeyFrame(pressed);
		this._starts = new Map(getMovedKeys(_session, pressed, _isAll).map((key) => [key, getKeyFrame(key)]));
	}

	move(frames: number): void {
		this._frames = frames;
		for (const [key, start] of this._starts) {
			setKeyFrame(key, toWholeFrame(start + frames));
		}
	}

	finish(): void {
		const { cinematic } = this._session;
		const ends = new Map([...this._starts.keys()].map((key) => [key, getKeyFrame(key)]));
		const { _first: first, _frames: frames } = this;
		const missing = this._isAll
			? moveMissingKeys(this._session.document, (frame) => (frame < first ? frame : toWholeFrame(frame + frames)))
			: null;
		let putBack = () => {};
		const redo = () => {
			this._setFrames(ends);
			missing?.redo();
			putBack = sortKeys(cinematic.tracks);
		};
		const undo = () => {
			this._setFrames(this._starts);
			missing?.undo();
			putBack();
		};
		editCinematic(this._session, { redo, undo });
	}

	cancel(): void {
		this._setFrames(this._starts);
	}

	private _setFrames(frames: ReadonlyMap<AnyCinematicKey, number>): void {
		for (const [key, frame] of frames) {
			setKeyFrame(key, frame);
		}
	}
}

/** Also removes keys that were only suggested: the initial ones of a volume or weight. */
function adoptCurve(track: CinematicTrack): () => void {
	const curve = getCurve(track);
	const before = curve && track[curve.name];
	if (!curve || before === curve.keys) {
		return () => {};
	}
	track[curve.name] = curve.keys;
	return () => {
		track[curve.name] = before ?? [];
	};
}

/** A point or handle of a curve that is dragged. `capture` returns a function that restores the present state. */
export class CurveDrag {
	private readonly _restore: () => void;
	private readonly _dropCurve: () => void;
	private _hasMoved = false;

	constructor(
		private readonly _session: CinematicSession,
		private readonly _track: CinematicTrack,
		private readonly _capture: () => () => void,
	) {
		this._restore = _capture();
		this._dropCurve = adoptCurve(_track);
	}

	follow(): void {
		this._hasMoved = true;
		this._session.follow(this._track);
	}

	finish(): void {
		const { _session: session, _track: track } = this;
		const { tracks } = session.cinematic;
		const curve = getCurve(track)!; // it was dragged
		const repeat = this._capture();
		let putBack = () => {};
		const edit = {
			redo: () => {
				track[curve.name] = curve.keys;
				repeat();
				putBack = sortKeys(tracks);
			},
			undo: () => {
				this._restore();
				putBack();
				this._dropCurve();
			},
		};
		editCinematic(session, edit, () => session.updateTracksAtCurrentTime());
	}

	/** Reverts everything. A plain click must not show another frame. */
	cancel(): void {
		this._restore();
		this._dropCurve();
		if (this._hasMoved) {
			this.follow();
		}
	}
}
