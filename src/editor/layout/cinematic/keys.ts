import {
	type AnyCinematicKey,
	type CinematicTrack,
	type CinematicValueKey,
	getCinematicKeyFrame,
	isCinematicKeyCut,
} from "korvale-editor-tools";

export const getKeyFrame = getCinematicKeyFrame;

/** Both halves of a cut stand on one frame. */
export function setKeyFrame(key: AnyCinematicKey, frame: number): void {
	for (const part of isCinematicKeyCut(key) ? [key.key1, key.key2] : [key]) {
		part.frame = frame;
	}
}

const keyLists = ["keyFrameAnimations", "sounds", "keyFrameEvents", "animationGroups"] as const;

/** The keys on a track's timeline. */
export const getTimelineKeys = (track: CinematicTrack): AnyCinematicKey[] =>
	keyLists.flatMap((name): AnyCinematicKey[] => track[name] ?? []);

const allLists = [...keyLists, "animationGroupWeight", "soundVolume"] as const;

/** Every list in which a key can stand. */
export const getKeyLists = (track: CinematicTrack): AnyCinematicKey[][] =>
	allLists.flatMap((name): AnyCinematicKey[][] => (track[name] ? [track[name] as AnyCinematicKey[]] : []));

/** Keys on the same frame keep their order. The result restores it, which the frames alone couldn't. */
export function sortKeys(tracks: readonly CinematicTrack[]): () => void {
	const lists = tracks.flatMap(getKeyLists);
	const before = lists.map((list) => [...list]);
	for (const list of lists) {
		list.sort((a, b) => getKeyFrame(a) - getKeyFrame(b));
	}
	return () => {
		for (const [index, list] of lists.entries()) {
			Object.assign(list, before[index]);
		}
	};
}

/** Keys that are only suggested when a track is viewed, with their initial values. */
const offers = new WeakMap<CinematicTrack, { keys: CinematicValueKey[]; json: string }>();

/** A suggested key was edited, or that was undone. Such keys are part of the cinematic as long as they differ from the suggestion. */
export function settleOffer(track: CinematicTrack, edited: AnyCinematicKey): void {
	const offer = offers.get(track);
	const name = track.sounds ? "soundVolume" : "animationGroupWeight";
	const held = track[name] ?? [];
	// They may have gone into a longer list since.
	if (offer?.keys.includes(edited as CinematicValueKey) && (held === offer.keys || held.length < 2)) {
		track[name] = JSON.stringify(offer.keys) === offer.json ? [] : offer.keys;
	}
}

/** The keys that the curves of a track show: its values, or the volume or weight of what it plays. */
export function getCurve(
	track: CinematicTrack,
): { keys: CinematicValueKey[]; name: "keyFrameAnimations" | "soundVolume" | "animationGroupWeight" } | null {
	if (track.keyFrameAnimations) {
		return { keys: track.keyFrameAnimations, name: "keyFrameAnimations" };
	}
	const [played, name] = track.sounds
		? ([track.sounds, "soundVolume"] as const)
		: track.animationGroups
			? ([track.animationGroups, "animationGroupWeight"] as const)
			: [];
	if (!played || !name) {
		return null;
	}
	const keys = track[name] ?? [];
	if (keys.length >= 2 || played.length === 0) {
		return { keys, name };
	}
	// Suggests two initial keys. They become part of the cinematic once one of them is edited, so that viewing them changes
	// nothing.
	const end = played.reduce((end, key) => Math.max(end, key.frame + key.endFrame), 0);
	const offered = [0, end].map((frame): CinematicValueKey => ({ type: "key", frame, value: 1 }));
	const json = JSON.stringify(offered);
	let offer = offers.get(track);
	if (!offer || JSON.stringify(offer.keys) !== json) {
		offer = { keys: offered, json };
		offers.set(track, offer);
	}
	return { keys: offer.keys, name };
}
