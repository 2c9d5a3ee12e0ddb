import { GetPropertyByPath } from "korvale";
import {
	type AnyCinematicKey,
	type CinematicGroup,
	type CinematicKeyEvent,
	type CinematicSound,
	type CinematicTrack,
	type CinematicValue,
	type CinematicValueKey,
	getCinematicTarget,
	isCinematicKeyCut,
} from "korvale-editor-tools";
import type { SoundNode } from "../../../kinds/sound/sound-node.ts";
import { showAlert } from "../../../ui/dialog.tsx";
import { runEdit, runListedEdit } from "../../edits/edit.ts";
import { removeFrom, takeOutOf } from "../../edits/list-places.ts";
import { copyValue, isTurnedByQuaternion, readAnimatedValue, turnByAngles } from "../../timeline/animated-value.ts";
import { toWholeFrame } from "../../timeline/frames.ts";
import { getCurve, getKeyFrame, getKeyLists, getTimelineKeys, setKeyFrame, sortKeys } from "./keys.ts";
import { type CinematicSession, shareEditedEffects } from "./session.ts";

// All edits of a film. Each is one step of the window's history, and does nothing any more once the tab is closed.

interface FilmEdit {
	redo(): void;
	undo(): void;
}

/** Whether the scene shows the film anew: at the edit as well as at its undo and redo, or only at those. */
type Shows = "never" | "always" | "afterwards";

export function editFilm(session: CinematicSession, edit: FilmEdit, shows: Shows = "never"): void {
	let isShown = shows === "always";
	session.stop();
	runListedEdit({ objects: [session.cinematic], isAside: true, ...makeSteps(session, edit, () => isShown) });
	isShown = shows !== "never";
}

function makeSteps(session: CinematicSession, { redo, undo }: FilmEdit, isShown = () => false): FilmEdit {
	const step = (run: () => void) => () => {
		if (!session.isClosed) {
			const { length } = session.cinematic.tracks;
			run();
			session.change();
			if (isShown()) {
				session.updateTracksAtCurrentTime();
			} else if (session.cinematic.tracks.length < length) {
				session.renewPicture();
			}
		}
	};
	return { redo: step(redo), undo: step(undo) };
}

/** Changes fields of a track. Undo brings back the very objects that were there. */
export function editTrack(session: CinematicSession, track: CinematicTrack, change: Partial<CinematicTrack>): void {
	const names = Object.keys(change) as (keyof CinematicTrack)[];
	const before = Object.fromEntries(names.map((name) => [name, track[name]]));
	editFilm(session, { redo: () => Object.assign(track, change), undo: () => Object.assign(track, before) });
}

// ── Tracks ──

export function addTrack(session: CinematicSession, track: CinematicTrack): void {
	const { tracks } = session.cinematic;
	editFilm(session, { redo: () => tracks.push(track), undo: () => removeFrom(tracks, [track]) });
}

export function removeTrack(session: CinematicSession, track: CinematicTrack): void {
	let putBack = () => {};
	editFilm(session, {
		redo: () => {
			putBack = takeOutOf(session.cinematic.tracks, new Set([track]));
		},
		undo: () => putBack(),
	});
}

/** A second of film in which the property stays as it is. */
const makeFirstKeys = (value: unknown): CinematicValueKey[] => [0, 60].map((frame) => ({ type: "key", frame, value: copyValue(value) }));

export interface PropertyTrackOptions {
	defaultRenderingPipeline?: boolean;
	volumetricLightScattering?: boolean;
	propertyPath?: string;
}

/** Does nothing for a property of an effect that is off. */
export function addPropertyTrack(session: CinematicSession, options: PropertyTrackOptions = {}): void {
	shareEditedEffects();
	const node = getCinematicTarget(options);
	const track: CinematicTrack = { node, keyFrameAnimations: [], ...options };
	if (options.propertyPath) {
		if (!node) {
			return;
		}
		const value = readAnimatedValue(node, options.propertyPath);
		track.keyFrameAnimations = value === undefined ? [] : makeFirstKeys(value);
	}
	addTrack(session, track);
}

/**
 * An edit by which a track comes to animate a property. Angles don't count while a quaternion turns the node: then it changes
 * over with the edit, and back with its undo, which is an edit of the scene, too.
 */
function editTarget(session: CinematicSession, object: object, path: string | undefined, edit: FilmEdit): void {
	if (!path || !isTurnedByQuaternion(object, path)) {
		editFilm(session, edit);
		return;
	}
	let turnBack = () => {};
	const steps = makeSteps(session, {
		redo() {
			turnBack = turnByAngles(object, path);
			edit.redo();
		},
		undo() {
			edit.undo();
			turnBack();
		},
	});
	runEdit({ objects: [object], ...steps });
}

/** The keys stay when the new target has that property as well. */
export function setTrackTarget(session: CinematicSession, track: CinematicTrack, node: object): void {
	const { node: oldNode, propertyPath, keyFrameAnimations } = track;
	if (node === oldNode) {
		return;
	}
	const keeps = propertyPath === undefined || readAnimatedValue(node, propertyPath) !== undefined;
	const edit = {
		redo: () => Object.assign(track, { node }, !keeps && { propertyPath: undefined, keyFrameAnimations: [] }),
		undo: () => Object.assign(track, { node: oldNode, propertyPath, keyFrameAnimations }),
	};
	editTarget(session, node, keeps ? propertyPath : undefined, edit);
}

export function setTrackProperty(session: CinematicSession, track: CinematicTrack, object: object, path: string): void {
	const { propertyPath, keyFrameAnimations } = track;
	const turnBack = turnByAngles(object, path);
	const keys = makeFirstKeys(readAnimatedValue(object, path));
	turnBack();
	const edit = {
		redo: () => Object.assign(track, { propertyPath: path, keyFrameAnimations: keys }),
		undo: () => Object.assign(track, { propertyPath, keyFrameAnimations }),
	};
	editTarget(session, object, path, edit);
}

// ── Keys ──

/** Also takes back what a mere look has offered: the first keys of a loudness or weight. */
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

function addKey(session: CinematicSession, list: AnyCinematicKey[], key: AnyCinematicKey): void {
	// A taken frame gets no second key.
	if (list.some((other) => getKeyFrame(other) === getKeyFrame(key))) {
		return;
	}
	const { tracks } = session.cinematic;
	editFilm(session, {
		redo: () => {
			list.push(key);
			sortKeys(tracks);
		},
		undo: () => {
			removeFrom(list, [key]);
			sortKeys(tracks);
		},
	});
}

/** What the track's curve is about has this value now. */
function readCurveValue(track: CinematicTrack): unknown {
	shareEditedEffects();
	const target = getCinematicTarget(track);
	if (track.keyFrameAnimations) {
		return target && track.propertyPath ? readAnimatedValue(target, track.propertyPath) : undefined;
	}
	return track.sounds ? track.sound?.volume : track.animationGroup?.weight;
}

/** On the curve of the track, with the value that it has now. */
export function addAnimationKey(session: CinematicSession, type: "key" | "cut", track: CinematicTrack, at: number): void {
	const curve = getCurve(track);
	const value = readCurveValue(track);
	if (!curve || value === undefined || (curve.name !== "keyFrameAnimations" && curve.keys.length === 0)) {
		return;
	}
	const frame = toWholeFrame(at);
	const half = (): CinematicValue => ({ frame, value: copyValue(value) });
	const key: CinematicValueKey = type === "key" ? { type, ...half() } : { type, key1: half(), key2: half() };
	if (track[curve.name] === curve.keys) {
		addKey(session, curve.keys, key);
	} else if (!curve.keys.some((other) => getKeyFrame(other) === frame)) {
		const before = track[curve.name];
		const keys = [...curve.keys, key].sort((a, b) => getKeyFrame(a) - getKeyFrame(b));
		editFilm(session, {
			redo: () => Object.assign(track, { [curve.name]: keys }),
			undo: () => Object.assign(track, { [curve.name]: before }),
		});
	}
}

export function addSoundKey(session: CinematicSession, track: CinematicTrack, at: number): void {
	const { sound, sounds } = track;
	if (!sound || !sounds) {
		return;
	}
	const buffer = (sound as unknown as SoundNode).sound?.buffer; // the editor's sounds are nodes
	const frame = toWholeFrame(at);
	if (sounds.some((key) => key.frame === frame)) {
		return;
	}
	if (!buffer) {
		showAlert(
			"Can't add sound track",
			"The sound track is not ready yet, please wait until the sound is loaded. If this problem persists, please verify the sound file is correctly loaded.",
		);
		return;
	}
	const endFrame = buffer.duration * (session.cinematic.framesPerSecond || 60);
	const key: CinematicSound = { type: "sound", frame, speed: 1, startFrame: 0, endFrame };
	addKey(session, sounds, key);
}

export function addEventKey(session: CinematicSession, { keyFrameEvents }: CinematicTrack, at: number): void {
	const key: CinematicKeyEvent = { type: "event", frame: toWholeFrame(at) };
	addKey(session, keyFrameEvents ?? [], key);
}

export function addAnimationGroupKey(session: CinematicSession, { animationGroup, animationGroups }: CinematicTrack, at: number): void {
	if (animationGroup && animationGroups) {
		const { from, to } = animationGroup;
		const key: CinematicGroup = { type: "group", frame: toWholeFrame(at), speed: 1, startFrame: from, endFrame: to };
		addKey(session, animationGroups, key);
	}
}

export function removeKey(session: CinematicSession, track: CinematicTrack, key: AnyCinematicKey): void {
	const curve = getCurve(track);
	if (curve && curve.name !== "keyFrameAnimations" && curve.keys.some((other) => other === key)) {
		if (track[curve.name] !== curve.keys) {
			return; // only offered, and they would be offered again
		}
		const left = curve.keys.filter((other) => other !== key);
		// One alone has no curve: two new ones take its place.
		const keys = left.length < 2 ? getCurve({ ...track, [curve.name]: [] })!.keys : left; // it has had one just now
		editTrack(session, track, { [curve.name]: keys });
		return;
	}
	let putBack = () => {};
	editFilm(session, {
		redo: () => {
			const returns = getKeyLists(track).map((list) => takeOutOf(list, new Set([key])));
			putBack = () => {
				for (const put of returns) {
					put();
				}
			};
		},
		undo: () => putBack(),
	});
}

const copyHalf = ({ frame, value, inTangent, outTangent }: CinematicValue): CinematicValue => ({
	frame,
	value: copyValue(value),
	...(inTangent !== undefined && { inTangent: copyValue(inTangent) }),
	...(outTangent !== undefined && { outTangent: copyValue(outTangent) }),
});

/** The object stays, and with it its place in the list and in the inspector. */
export function transformKey(session: CinematicSession, key: CinematicValueKey): void {
	const before = { ...key };
	const after: CinematicValueKey = isCinematicKeyCut(key)
		? { type: "key", ...copyHalf(key.key1) }
		: { type: "cut", key1: copyHalf(key), key2: copyHalf(key) };
	const become = (fields: object) => () => {
		for (const name of Object.keys(key)) {
			delete (key as unknown as Record<string, unknown>)[name];
		}
		Object.assign(key, fields);
	};
	editFilm(session, { redo: become(after), undo: become(before) });
}

/** The keys that a drag takes along: the pressed one, or with Shift all later ones of all tracks. */
function getMovedKeys({ cinematic: { tracks } }: CinematicSession, pressed: AnyCinematicKey, isAll: boolean): AnyCinematicKey[] {
	return isAll ? tracks.flatMap(getTimelineKeys).filter((key) => getKeyFrame(key) >= getKeyFrame(pressed)) : [pressed];
}

/** Keys on their way along the timelines. They follow the pointer at once; sorted and recorded they are at the end. */
export class KeysMove {
	private readonly _starts: Map<AnyCinematicKey, number>;

	constructor(
		private readonly _session: CinematicSession,
		pressed: AnyCinematicKey,
		isAll: boolean,
	) {
		this._starts = new Map(getMovedKeys(_session, pressed, isAll).map((key) => [key, getKeyFrame(key)]));
	}

	move(frames: number): void {
		for (const [key, start] of this._starts) {
			setKeyFrame(key, toWholeFrame(start + frames));
		}
	}

	finish(): void {
		const { cinematic } = this._session;
		const ends = new Map([...this._starts.keys()].map((key) => [key, getKeyFrame(key)]));
		const apply = (frames: ReadonlyMap<AnyCinematicKey, number>) => () => {
			for (const [key, frame] of frames) {
				setKeyFrame(key, frame);
			}
			sortKeys(cinematic.tracks);
		};
		editFilm(this._session, { redo: apply(ends), undo: apply(this._starts) });
	}

	cancel(): void {
		for (const [key, start] of this._starts) {
			setKeyFrame(key, start);
		}
	}
}

/** The key takes what its object shows now, as after a drag of the gizmo. */
export function takeCurrentValue(session: CinematicSession, track: CinematicTrack, half: CinematicValue): void {
	shareEditedEffects();
	const target = getCinematicTarget(track);
	const value = target && track.propertyPath ? GetPropertyByPath(target, track.propertyPath) : undefined;
	if (value === undefined || value === null) {
		return;
	}
	const [before, after] = [half.value, copyValue(value)];
	const write = (value: unknown) => () => {
		half.value = value;
	};
	// The scene shows already what was just copied.
	editFilm(session, { redo: write(after), undo: write(before) }, "afterwards");
}

/** A point or handle of a curve on its way. `capture` answers how what it changes comes back to what it is now. */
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
		const edit = {
			redo: () => {
				track[curve.name] = curve.keys;
				repeat();
				sortKeys(tracks);
			},
			undo: () => {
				this._restore();
				sortKeys(tracks);
				this._dropCurve();
			},
		};
		editFilm(session, edit, "always");
	}

	/** Everything is as before the press. A mere click shows no other picture. */
	cancel(): void {
		this._restore();
		this._dropCurve();
		if (this._hasMoved) {
			this.follow();
		}
	}
}
