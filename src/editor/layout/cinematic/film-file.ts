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
	/** Keys of a property that the target doesn't have. */
	keys: Map<CinematicTrack, unknown>;
}

export interface Film {
	cinematic: Cinematic;
	unread: Unread;
}

/** Throws when the record is no film. */
export function readFilm(record: PlainRecord, scene: Scene, place: CinematicPlace): Film {
	const cinematic = parseCinematic({ ...record, tracks: Array.isArray(record.tracks) ? [] : record.tracks }, scene, place);
	const unread: Unread = { tracks: [], keys: new Map() };
	for (const [index, stored] of (record.tracks as PlainRecord[]).entries()) {
		const tell = (fault: string) => place.tell(`Track ${index + 1}: ${fault}`);
		const track = parseCinematicTrack(stored, scene, { ...place, tell });
		if (!track) {
			unread.tracks.push({ record: stored, after: cinematic.tracks.at(-1) ?? null });
			continue;
		}
		if (!track.keyFrameAnimations && !track.animationGroups && !track.sounds && !track.keyFrameEvents) {
			track.keyFrameAnimations = [];
			if (stored.keyFrameAnimations !== undefined) {
				unread.keys.set(track, stored.keyFrameAnimations);
			}
		}
		cinematic.tracks.push(track);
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

function serializeTrack(track: CinematicTrack, { keys: unreadKeys }: Unread): PlainRecord {
	const { node, propertyPath, defaultRenderingPipeline, volumetricLightScattering, keyFrameAnimations } = track;
	const isOnEffect = defaultRenderingPipeline || volumetricLightScattering;
	// Of an effect that is off at present the keys stay.
	const isAnimated = Boolean(keyFrameAnimations?.length) || getCinematicValueType(getCinematicTarget(track), propertyPath) !== null;
	return {
		node: isOnEffect ? undefined : idOf(node),
		propertyPath,
		animationGroups: track.animationGroups,
		animationGroup: track.animationGroup?.name,
		animationGroupWeight: serializeKeyFrameAnimations(track.animationGroupWeight),
		defaultRenderingPipeline,
		volumetricLightScattering,
		sound: idOf(track.sound),
		sounds: track.sounds,
		soundVolume: serializeKeyFrameAnimations(track.soundVolume),
		keyFrameEvents: track.keyFrameEvents?.map(serializeEvent),
		keyFrameAnimations: keyFrameAnimations && isAnimated ? serializeKeyFrameAnimations(keyFrameAnimations) : unreadKeys.get(track),
	};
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
		tracks: [...unreadAfter(null), ...tracks.flatMap((track) => [serializeTrack(track, unread), ...unreadAfter(track)])],
	};
}
