import {
	type AnyCinematicKey,
	type CinematicGroup,
	type CinematicKey,
	type CinematicKeyCut,
	type CinematicKeyEvent,
	type CinematicSound,
	type CinematicTrack,
	type CinematicValue,
	type CinematicValueKey,
	isCinematicKeyCut,
} from "korvale-editor-tools";
import type { SoundNode } from "../../../../kinds/sound/sound-node.ts";
import { showAlert } from "../../../../ui/dialog.tsx";
import { removeFrom, takeOutOf } from "../../../edits/list-order.ts";
import { copyValue, readAnimatedValue } from "../../../timeline/animated-value.ts";
import { framesPerSecond, toWholeFrame } from "../../../timeline/frames.ts";
import { getCurve, getKeyFrame, getKeyLists, sortKeys } from "../keys.ts";
import type { CinematicSession } from "../session.ts";
import { findTarget } from "../target.ts";
import { editCinematic, editTrack, keepPose } from "./edit.ts";

function addKey(session: CinematicSession, list: AnyCinematicKey[], key: AnyCinematicKey): void {
	// There is never a second key on the same frame.
	if (list.some((other) => getKeyFrame(other) === getKeyFrame(key))) {
		return;
	}
	const { tracks } = session.cinematic;
	editCinematic(session, {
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

/** What the track's curve is about. */
function findCurveValue(track: CinematicTrack): { object: object; path: string; value: unknown } | null {
	const [object, path] = track.keyFrameAnimations
		? [findTarget(track), track.propertyPath]
		: track.sounds
			? [track.sound, "volume"]
			: [track.animationGroup, "weight"];
	const value = object && path ? readAnimatedValue(object, path) : undefined;
	return object && path && value !== undefined ? { object, path, value } : null;
}

/** On the curve of the track, with the value that it has now. */
export function addAnimationKey(session: CinematicSession, type: "key" | "cut", track: CinematicTrack, at: number): void {
	const curve = getCurve(track);
	const current = findCurveValue(track);
	if (!curve || !current || (curve.name !== "keyFrameAnimations" && curve.keys.length === 0)) {
		return;
	}
	const { object, path, value } = current;
	const frame = toWholeFrame(at);
	const known = curve.keys.find((other) => getKeyFrame(other) === frame);
	if (known) {
		// New tracks have keys already, and who has posed something for this frame wants it there.
		if (at === session.currentTime && session.preview.findPose(object, path)) {
			takeCurrentValue(session, track, isCinematicKeyCut(known) ? known.key2 : known);
		}
		return;
	}
	const half = (): CinematicValue => ({ frame, value: copyValue(value) });
	const key: CinematicValueKey = type === "key" ? { type, ...half() } : { type, key1: half(), key2: half() };
	const before = track[curve.name];
	const keys = [...curve.keys, key].sort((a, b) => getKeyFrame(a) - getKeyFrame(b));
	keepPose(session, object, path, {
		redo: () => Object.assign(track, { [curve.name]: keys }),
		undo: () => Object.assign(track, { [curve.name]: before }),
	});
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
		const { from, to, targetedAnimations } = animationGroup;
		// Models have various frame rates. In the cinematic they play at their original speed.
		const rate = targetedAnimations[0]?.animation.framePerSecond || framesPerSecond;
		const speed = Number((rate / framesPerSecond).toFixed(3));
		const key: CinematicGroup = { type: "group", frame: toWholeFrame(at), speed, startFrame: from, endFrame: to };
		addKey(session, animationGroups, key);
	}
}

export function removeKey(session: CinematicSession, track: CinematicTrack, key: AnyCinematicKey): void {
	const curve = getCurve(track);
	if (curve && curve.name !== "keyFrameAnimations" && curve.keys.some((other) => other === key)) {
		if (track[curve.name] !== curve.keys) {
			return; // these were only suggested, and will be suggested again
		}
		const left = curve.keys.filter((other) => other !== key);
		// A single key makes no curve, so two new ones replace it.
		const keys = left.length < 2 ? getCurve({ ...track, [curve.name]: [] })!.keys : left; // it has had one just now
		editTrack(session, track, { [curve.name]: keys });
		return;
	}
	let putBack = () => {};
	editCinematic(session, {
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

/** Including data of newer versions. */
const copyHalf = ({ frame, value, inTangent, outTangent, ...others }: CinematicValue): CinematicValue => ({
	...structuredClone(others),
	frame,
	value: copyValue(value),
	...(inTangent !== undefined && { inTangent: copyValue(inTangent) }),
	...(outTangent !== undefined && { outTangent: copyValue(outTangent) }),
});

const toSimpleKey = ({ key1, key2: _, ...others }: CinematicKeyCut): CinematicKey => ({ ...others, ...copyHalf(key1), type: "key" });

const toCutKey = ({ type: _, ...value }: CinematicKey): CinematicKeyCut => ({ type: "cut", key1: copyHalf(value), key2: copyHalf(value) });

/** The object stays the same, and with it its index in the list and the rows of the inspector. */
export function transformKey(session: CinematicSession, key: CinematicValueKey): void {
	const before = { ...key };
	const after = isCinematicKeyCut(key) ? toSimpleKey(key) : toCutKey(key);
	const become = (fields: object) => () => {
		for (const name of Object.keys(key)) {
			delete (key as unknown as Record<string, unknown>)[name];
		}
		Object.assign(key, fields);
	};
	editCinematic(session, { redo: become(after), undo: become(before) });
}

/** Gives the key the present value of its object, for instance after a drag of the gizmo. */
export function takeCurrentValue(session: CinematicSession, track: CinematicTrack, half: CinematicValue): void {
	const current = findCurveValue(track);
	if (!current) {
		return;
	}
	const [before, after] = [half.value, copyValue(current.value)];
	const write = (value: unknown) => () => {
		half.value = value;
	};
	keepPose(session, current.object, current.path, { redo: write(after), undo: write(before) });
}
