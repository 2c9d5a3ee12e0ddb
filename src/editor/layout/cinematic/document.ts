import type { AnimationGroup, PlainRecord, Scene } from "korvale";
import {
	type Cinematic,
	type CinematicContext,
	type CinematicKeyEvent,
	type CinematicTrack,
	type CinematicValue,
	type CinematicValueKey,
	findAnimationGroup,
	getCinematicValueType,
	getLinkOfAnimationGroup,
	isCinematicKey,
	parseCinematic,
	parseCinematicTrack,
} from "korvale-editor-tools";
import { keepUnread } from "../../../kinds/files/merge/merge.ts";
import { isDisposed } from "../../../tools/disposed.ts";
import { isNode } from "../../../tools/guards/nodes.ts";
import { getAllLights } from "../../../tools/light/cluster.ts";
import { listShown, listShownNodes, listUndone } from "../../../tools/scene/contents.ts";
import { findByPath, getObjectPath } from "../../../tools/scene/object-path.ts";
import { findTarget, getEffectName } from "./target.ts";

// A ".cinematic" file refers to objects by their paths and doesn't contain the types of values: those are taken from the scene.

type Identified = Parameters<typeof getObjectPath>[0];

const pathOf = (object: object | null | undefined): string | undefined =>
	object && "id" in object ? getObjectPath(object as Identified) : undefined;

const findAtPath = (scene: Scene, path = ""): object | null =>
	findByPath<Identified>([...listShownNodes(scene), ...getAllLights(scene), ...listShown(scene, "particleSystems")], path);

/** Its keys are edited in place, so they are copies. */
const parseTrack = (record: PlainRecord, scene: Scene, context: CinematicContext): CinematicTrack | null =>
	parseCinematicTrack(structuredClone(record), scene, { ...context, findObject: (path) => findAtPath(scene, path) });

/** Parts of the file whose objects are missing in the scene, or that this version doesn't know. They are written back unchanged. */
interface Unread {
	/** The file without its tracks, and what the cinematic serialized to when it was read. */
	record: PlainRecord;
	before: PlainRecord;
	/** Complete tracks that couldn't be read, by the track before them. */
	tracks: { kept: StoredTrack; after: CinematicTrack | null }[];
	stored: Map<CinematicTrack, StoredTrack>;
}

/** The parts of a track's record that couldn't be read. */
const parts = ["animationGroup", "sound", "keyFrameAnimations"] as const;

/** A track as the file has it. */
export interface StoredTrack {
	record: PlainRecord;
	/** What the track would have been written as, right after it was read. */
	written: string;
	missing: (typeof parts)[number][];
}

export interface CinematicDocument {
	cinematic: Cinematic;
	unread: Unread;
}

/** Throws if the record isn't a cinematic. */
export function readCinematic(record: PlainRecord, scene: Scene, context: CinematicContext): CinematicDocument {
	const cinematic = parseCinematic({ ...record, tracks: Array.isArray(record.tracks) ? [] : record.tracks }, scene, context);
	const { tracks: _, ...rest } = record;
	const unread: Unread = { record: rest, before: serializeSettings(cinematic), tracks: [], stored: new Map() };
	for (const [index, stored] of (record.tracks as PlainRecord[]).entries()) {
		const tell = (fault: string) => context.tell(`Track ${index + 1}: ${fault}`);
		const kept: StoredTrack = { record: stored, written: "", missing: [...parts] };
		const track = readTrack(kept, scene, { ...context, tell }, unread);
		if (track) {
			cinematic.tracks.push(track);
		} else {
			unread.tracks.push({ kept, after: cinematic.tracks.at(-1) ?? null });
		}
	}
	return { cinematic, unread };
}

function readTrack(kept: StoredTrack, scene: Scene, context: CinematicContext, { stored }: Unread): CinematicTrack | null {
	const { record } = kept;
	const track = parseTrack(record, scene, context);
	if (track) {
		kept.missing = parts.filter((part) => record[part] && !track[part]);
		if (!track.keyFrameAnimations && !track.animationGroups && !track.sounds && !track.keyFrameEvents) {
			track.keyFrameAnimations = [];
		}
		stored.set(track, kept);
		kept.written = JSON.stringify(serializeTrack(track, kept));
	}
	return track;
}

/** Whether the scene or the camera lacks tracks or parts of them. */
export const lacksParts = ({ unread }: CinematicDocument): boolean =>
	unread.tracks.length > 0 || [...unread.stored.values()].some(({ missing }) => missing.length > 0);

/** The properties that the cinematic animates on effects which the viewport's camera doesn't have. */
export function listWithoutEffect({ cinematic: { tracks }, unread }: CinematicDocument): string[] {
	const all = [...tracks, ...unread.tracks.map(({ kept }) => (kept.record ?? {}) as CinematicTrack)]; // asked only for what names its target
	const lacking = all.filter((track) => getEffectName(track) && !findTarget(track));
	return lacking.map((track) => `${getEffectName(track)}: ${track.propertyPath?.split(".").at(-1) ?? "No property"}`);
}

/** What an undo can bring back isn't gone: another group of the same name would take its place. */
const isGone = (group: AnimationGroup): boolean =>
	!listShown(group.getScene(), "animationGroups").includes(group) && !listUndone().includes(group);

/** After models or linked scenes were loaded again, finds the new objects in place of the old ones. Returns whether the scene has them. */
export const hasEnded = ({ cinematic: { tracks } }: CinematicDocument): boolean =>
	tracks.some(
		({ node, sound, animationGroup, keyFrameEvents = [] }) =>
			[node, sound, ...keyFrameEvents.map(getHeld)].some((object) => object && isDisposed(object)) ||
			(animationGroup != null && isGone(animationGroup)),
	);

/** Tells whether the scene has them. */
function findSuccessors(track: CinematicTrack, scene: Scene, { getSound }: CinematicContext): boolean {
	const { node, sound, animationGroup } = track;
	const object = node && isDisposed(node) ? findAtPath(scene, pathOf(node)) : null;
	const soundNode = sound && isDisposed(sound) ? findAtPath(scene, pathOf(sound)) : null;
	const heard = isNode(soundNode) ? getSound(soundNode) : null;
	const group =
		animationGroup && isGone(animationGroup)
			? findAnimationGroup(scene, { ...animationGroup, link: getLinkOfAnimationGroup(animationGroup) })
			: null;
	Object.assign(track, object && { node: object }, heard && { sound: heard }, group && { animationGroup: group });
	return Boolean(object || heard || group);
}

/** Missing objects may have appeared since, by an undo, an import, or an effect that was enabled. Returns whether any has. */
export function findMissing({ cinematic: { tracks }, unread }: CinematicDocument, scene: Scene, context: CinematicContext): boolean {
	const hasSuccessors = tracks.filter((track) => findSuccessors(track, scene, context)).length > 0;
	const hasParts = [...unread.stored].filter(([track, kept]) => findParts(track, kept, scene, context)).length > 0;
	const hasObjects = tracks.flatMap(({ keyFrameEvents = [] }) => keyFrameEvents).filter((event) => findObject(event, scene)).length > 0;
	const { length } = unread.tracks;
	unread.tracks = unread.tracks.filter(({ kept, after }, index, all) => {
		const track = tryToRead(() => readTrack(kept, scene, context, unread));
		if (track) {
			tracks.splice(after ? tracks.indexOf(after) + 1 : 0, 0, track);
			for (const next of all.slice(index + 1).filter((next) => next.after === after)) {
				next.after = track;
			}
		}
		return !track;
	});
	return hasSuccessors || hasParts || hasObjects || unread.tracks.length < length;
}

/**
 * If another program has written invalid keys, that only shows once their target exists. The track then stays out, and its record
 * is kept.
 */
function tryToRead(read: () => CinematicTrack | null): CinematicTrack | null {
	try {
		return read();
	} catch {
		return null;
	}
}

function findParts(track: CinematicTrack, kept: StoredTrack, scene: Scene, context: CinematicContext): boolean {
	const found = kept.missing.length > 0 ? tryToRead(() => parseTrack(kept.record, scene, context)) : null;
	const come = found ? kept.missing.filter((part) => found[part]) : [];
	if (!found || come.length === 0) {
		return false;
	}
	const isAsRead = JSON.stringify(serializeTrack(track, kept)) === kept.written;
	kept.missing = kept.missing.filter((part) => !come.includes(part));
	// What the user has chosen in its place stays.
	const isEmpty = (value: unknown) => !value || (Array.isArray(value) && value.length === 0);
	const free = track.propertyPath === found.propertyPath ? come.filter((part) => isEmpty(track[part])) : [];
	Object.assign(track, Object.fromEntries(free.map((part) => [part, found[part]])));
	if (isAsRead) {
		kept.written = JSON.stringify(serializeTrack(track, kept));
	}
	return true;
}

const getHeld = ({ data }: CinematicKeyEvent) =>
	data?.type === "set-enabled" ? data.node : data?.type === "apply-impulse" ? data.mesh : null;

/** If the object of an event is missing, its id was kept instead. */
function findObject(event: CinematicKeyEvent, scene: Scene): boolean {
	const { data } = event;
	const held = getHeld(event);
	const found = held && findAtPath(scene, pathOf(held));
	if (!found || found === held) {
		return false;
	}
	Object.assign(data!, data!.type === "set-enabled" ? { node: found } : { mesh: found }); // only these hold one
	return true;
}

export function serializeCinematicKeyValue(value: unknown): unknown {
	return (value as { asArray?(): number[] } | null | undefined)?.asArray?.() ?? value;
}

const serializeValue = ({ frame, value, inTangent, outTangent, ...others }: CinematicValue): PlainRecord => ({
	...others,
	frame,
	value: serializeCinematicKeyValue(value),
	inTangent: serializeCinematicKeyValue(inTangent),
	outTangent: serializeCinematicKeyValue(outTangent),
});

export const serializeKeyFrameAnimations = (keys: readonly CinematicValueKey[] = []): PlainRecord[] =>
	keys.map((key) =>
		isCinematicKey(key) ? serializeValue(key) : { ...key, key1: serializeValue(key.key1), key2: serializeValue(key.key2) },
	);

function serializeEvent({ data, ...event }: CinematicKeyEvent): PlainRecord {
	switch (data?.type) {
		case undefined:
			return event;
		case "event":
			return { ...event, data };
		case "set-enabled":
			return { ...event, data: { ...data, node: pathOf(data.node) } };
		case "apply-impulse": {
			const { mesh, force, contactPoint } = data;
			return { ...event, data: { ...data, mesh: pathOf(mesh), force: force.asArray(), contactPoint: contactPoint.asArray() } };
		}
	}
}

/** Keeps those parts of a track's record that refer to missing things: a group, a sound, a property. */
function serializeTrack(track: CinematicTrack, { record: stored = {}, missing = [] }: Partial<StoredTrack> = {}): PlainRecord {
	const { node, propertyPath, defaultRenderingPipeline, volumetricLightScattering, keyFrameAnimations } = track;
	const isOnEffect = defaultRenderingPipeline || volumetricLightScattering;
	// Of an effect that is off at present the keys stay.
	const unreadKeys = propertyPath === stored.propertyPath ? stored.keyFrameAnimations : undefined;
	const hasKeys = !missing.includes("keyFrameAnimations") && getCinematicValueType(findTarget(track), propertyPath) !== null;
	const isAnimated = Boolean(keyFrameAnimations?.length) || hasKeys;
	return {
		node: isOnEffect ? undefined : pathOf(node),
		propertyPath,
		animationGroups: track.animationGroups,
		animationGroup: track.animationGroup ? track.animationGroup.name : stored.animationGroup,
		animationGroupLink: track.animationGroup ? getLinkOfAnimationGroup(track.animationGroup) : stored.animationGroupLink,
		animationGroupId: track.animationGroup ? track.animationGroup.uniqueId : stored.animationGroupId,
		animationGroupWeight: serializeKeyFrameAnimations(track.animationGroupWeight),
		defaultRenderingPipeline,
		volumetricLightScattering,
		sound: track.sound ? pathOf(track.sound) : stored.sound,
		sounds: track.sounds,
		soundVolume: serializeKeyFrameAnimations(track.soundVolume),
		keyFrameEvents: track.keyFrameEvents?.map(serializeEvent),
		keyFrameAnimations: keyFrameAnimations && isAnimated ? serializeKeyFrameAnimations(keyFrameAnimations) : unreadKeys,
	};
}

/** Unchanged tracks are written exactly as they were read, including everything that this scene lacks. */
function writeTrack(track: CinematicTrack, { stored }: Unread): PlainRecord {
	const kept = stored.get(track);
	const written = serializeTrack(track, kept);
	if (!kept) {
		return written;
	}
	return JSON.stringify(written) === kept.written
		? kept.record
		: (keepUnread(kept.record, JSON.parse(kept.written), written) as PlainRecord); // merging records gives a record
}

const serializeSettings = ({ name, framesPerSecond, outputFramesPerSecond }: Cinematic): PlainRecord => ({
	name,
	framesPerSecond,
	outputFramesPerSecond,
});

export function serializeCinematic({ cinematic, unread }: CinematicDocument): PlainRecord {
	const { tracks } = cinematic;
	// If the track before an unread one was removed, the unread one is kept at the beginning.
	const unreadAfter = (track: CinematicTrack | null) =>
		unread.tracks.filter(({ after }) => (after && tracks.includes(after) ? after : null) === track).map(({ kept }) => kept.record);
	return {
		...(keepUnread(unread.record, unread.before, serializeSettings(cinematic)) as PlainRecord), // merging records gives a record
		tracks: [...unreadAfter(null), ...tracks.flatMap((track) => [writeTrack(track, unread), ...unreadAfter(track)])],
	};
}
