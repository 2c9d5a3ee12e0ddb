import type { PlainRecord, Scene } from "korvale";
import {
	type Cinematic,
	type CinematicKeyEvent,
	type CinematicPlace,
	type CinematicTrack,
	type CinematicValue,
	type CinematicValueKey,
	getCinematicTarget,
	getCinematicValueType,
	isCinematicKey,
	parseCinematic,
	parseCinematicTrack,
} from "korvale-editor-tools";

// A ".cinematic" file names objects by their ids, and says nothing of the types of values: those follow from the scene.

/** What the file says of things that the scene doesn't have at present. It is written back as it stood. */
interface Unread {
	/** Whole tracks, each behind the last one before it that could be read. */
	tracks: { record: unknown; after: CinematicTrack | null }[];
	/** Each track as the file has it, and how it would have been written when it was read. */
	stored: Map<CinematicTrack, { record: PlainRecord; written: string }>;
}

export interface Film {
	cinematic: Cinematic;
	unread: Unread;
}

/** Throws when the record is no film. */
export function readFilm(record: PlainRecord, scene: Scene, place: CinematicPlace): Film {
	const cinematic = parseCinematic({ ...record, tracks: Array.isArray(record.tracks) ? [] : record.tracks }, scene, place);
	const unread: Unread = { tracks: [], stored: new Map() };
	for (const [index, stored] of (record.tracks as PlainRecord[]).entries()) {
		const tell = (fault: string) => place.tell(`Track ${index + 1}: ${fault}`);
		const track = parseCinematicTrack(structuredClone(stored), scene, { ...place, tell }); // its keys are edited in place
		if (!track) {
			unread.tracks.push({ record: stored, after: cinematic.tracks.at(-1) ?? null });
			continue;
		}
		if (!track.keyFrameAnimations && !track.animationGroups && !track.sounds && !track.keyFrameEvents) {
			track.keyFrameAnimations = [];
		}
		cinematic.tracks.push(track);
		const kept = { record: stored, written: "" };
		unread.stored.set(track, kept);
		kept.written = JSON.stringify(serializeTrack(track, stored));
	}
	return { cinematic, unread };
}

export function serializeCinematicKeyValue(value: unknown): unknown {
	return (value as { asArray?(): number[] } | null | undefined)?.asArray?.() ?? value;
}

const serializeValue = ({ frame, value, inTangent, outTangent }: CinematicValue): PlainRecord => ({
	frame,
	value: serializeCinematicKeyValue(value),
	inTangent: serializeCinematicKeyValue(inTangent),
	outTangent: serializeCinematicKeyValue(outTangent),
});

export const serializeKeyFrameAnimations = (keys: readonly CinematicValueKey[] = []): PlainRecord[] =>
	keys.map((key) =>
		isCinematicKey(key)
			? { type: "key", ...serializeValue(key) }
			: { type: "cut", key1: serializeValue(key.key1), key2: serializeValue(key.key2) },
	);

function serializeEvent({ data, ...event }: CinematicKeyEvent): PlainRecord {
	switch (data?.type) {
		case undefined:
			return event;
		case "event":
			return { ...event, data };
		case "set-enabled":
			return { ...event, data: { ...data, node: data.node?.id } };
		case "apply-impulse": {
			const { mesh, force, contactPoint } = data;
			return { ...event, data: { ...data, mesh: mesh?.id, force: force.asArray(), contactPoint: contactPoint.asArray() } };
		}
	}
}

const idOf = (object: object | null | undefined): string | undefined => (object as { id?: string } | null | undefined)?.id;

/** `stored`: what the file says of it. Of that stays what the scene doesn't have: a group, a sound, a property. */
function serializeTrack(track: CinematicTrack, stored: PlainRecord = {}): PlainRecord {
	const { node, propertyPath, defaultRenderingPipeline, volumetricLightScattering, keyFrameAnimations } = track;
	const isOnEffect = defaultRenderingPipeline || volumetricLightScattering;
	// Of an effect that is off at present the keys stay.
	const unreadKeys = propertyPath === stored.propertyPath ? stored.keyFrameAnimations : undefined;
	const isAnimated = Boolean(keyFrameAnimations?.length) || getCinematicValueType(getCinematicTarget(track), propertyPath) !== null;
	return {
		node: isOnEffect ? undefined : idOf(node),
		propertyPath,
		animationGroups: track.animationGroups,
		animationGroup: track.animationGroup ? track.animationGroup.name : stored.animationGroup,
		animationGroupWeight: serializeKeyFrameAnimations(track.animationGroupWeight),
		defaultRenderingPipeline,
		volumetricLightScattering,
		sound: track.sound ? idOf(track.sound) : stored.sound,
		sounds: track.sounds,
		soundVolume: serializeKeyFrameAnimations(track.soundVolume),
		keyFrameEvents: track.keyFrameEvents?.map(serializeEvent),
		keyFrameAnimations: keyFrameAnimations && isAnimated ? serializeKeyFrameAnimations(keyFrameAnimations) : unreadKeys,
	};
}

/** One that nobody has edited is written as it stood, with all that this scene doesn't have. */
function writeTrack(track: CinematicTrack, { stored }: Unread): PlainRecord {
	const kept = stored.get(track);
	const written = serializeTrack(track, kept?.record);
	return kept && JSON.stringify(written) === kept.written ? kept.record : written;
}

export function serializeCinematic({ cinematic, unread }: Film): PlainRecord {
	const { name, framesPerSecond, outputFramesPerSecond, tracks } = cinematic;
	// A track that was removed since takes nobody with it.
	const unreadAfter = (track: CinematicTrack | null) =>
		unread.tracks.filter(({ after }) => (after && tracks.includes(after) ? after : null) === track).map(({ record }) => record);
	return {
		name,
		framesPerSecond,
		outputFramesPerSecond,
		tracks: [...unreadAfter(null), ...tracks.flatMap((track) => [writeTrack(track, unread), ...unreadAfter(track)])],
	};
}
