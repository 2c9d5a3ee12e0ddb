/*
 * Turns the parsed JSON of a cinematic into the objects that are edited and played, with ids
 * replaced by objects of the scene. For a track, `parseCinematicTrack` finds the target first,
 * because the type of the animated property decides how the key values are converted. An invalid
 * entry of a list is reported through `context.tell` and dropped by `readEach`, while an
 * `UnknownKeyError` passes through and ends the whole read. `parseCinematic` calls `placeInLink`
 * last, because that needs the found objects of all tracks.
 */
import { Animation, GetPropertyByPath, Node, type PlainRecord, type Scene, Vector3 } from "korvale";
import { getAnimationTypeForObject } from "../animation/animation-type.ts";
import { findAnimationGroup } from "../animation/find-group.ts";
import { getDefaultRenderingPipeline, getVLSPostProcess } from "../running-effects.ts";
import { isAtPath } from "../scene-links.ts";
import { placeInLink } from "./place-in-link.ts";
import type {
	Cinematic,
	CinematicEventData,
	CinematicGroup,
	CinematicKeyEvent,
	CinematicSound,
	CinematicTrack,
	CinematicValue,
	CinematicValueKey,
	EnabledObject,
	PlayableSound,
} from "./types.ts";
import { parseCinematicKeyValue } from "./values.ts";

/** What is needed to read a cinematic. */
export interface CinematicContext {
	/** The sound that is played at this node. */
	getSound(node: Node): PlayableSound | null;
	/** Called for each part of the file that can't be used. */
	tell(fault: string): void;
	/** In the editor, finds an object by its path through links to other scenes. */
	findObject?(path: string): object | null;
	/** In a game, the link that shows the scene for which the cinematic was made. */
	link?: Node | null;
}

const isRecord = (value: unknown): value is PlainRecord => typeof value === "object" && value !== null && !Array.isArray(value);
const isText = (value: unknown): value is string => typeof value === "string" && value !== "";
/**
 * A missing list counts as empty, so a record without `soundVolume` gives a track with an empty
 * list and no report.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Finds nodes, including lights of the clustered container, and particle systems. */
export function findCinematicObject(
	scene: Scene,
	id: unknown,
	{ findObject, link }: Pick<CinematicContext, "findObject" | "link"> = {},
): (EnabledObject & object) | null {
	// Ids are optional in records. Anything but a non-empty string means "no object", which isn't
	// reported here.
	if (!isText(id)) {
		return null;
	}
	const held = scene.lights.flatMap((light) => (light as { lights?: Node[] }).lights ?? []); // of the clustered container
	// With a viewer, the candidates among the nodes are its descendants; without one, they are
	// those of the whole scene. Nodes win over particle systems at the same path.
	const findAtPath = (viewer?: Node) => {
		const nodes = viewer ? viewer.getDescendants() : [...scene.transformNodes, ...scene.meshes, ...scene.lights, ...scene.cameras, ...held];
		// A particle system is given its emitter as parent, so that a path can lead to it as to a
		// node. An emitter that isn't a node counts as no parent.
		const isMeant = ({ id: own, emitter }: (typeof scene.particleSystems)[number]) =>
			isAtPath({ id: own, parent: emitter instanceof Node ? emitter : null }, id, viewer);
		return nodes.find((node) => isAtPath(node, id, viewer)) ?? scene.particleSystems.find(isMeant);
	};
	// The first hit wins. The link comes before the scene, so that an id which occurs in both
	// means the object under the link. If the link has none, the search goes on in the whole
	// scene. The last search is the widest, and is left to ids with a slash, because plain ids
	// were already looked up directly.
	const found =
		findObject?.(id) ??
		(link && findAtPath(link)) ??
		scene.getNodeById(id) ??
		held.find((light) => light.id === id) ??
		scene.particleSystems.find((system) => system.id === id) ??
		(id.includes("/") ? findAtPath() : null);
	return (found as EnabledObject | undefined) ?? null; // each of them can be enabled, or ignores such events
}

/** The object that a track currently animates. */
export function getCinematicTarget({ defaultRenderingPipeline, volumetricLightScattering, node }: CinematicTrack): object | null {
	// The effect is looked up at each call, so a track follows an effect that was replaced. With a
	// flag set, `node` is ignored, even when there is no such effect and the result is null.
	return (defaultRenderingPipeline ? getDefaultRenderingPipeline() : volumetricLightScattering ? getVLSPostProcess() : node) ?? null;
}

/** The engine's type of the animated property; null when the property doesn't exist. */
export function getCinematicValueType(target: object | null, path: string | undefined): number | null {
	return target && path ? getAnimationTypeForObject(GetPropertyByPath(target, path)) : null;
}

/**
 * `Number.isFinite` converts nothing: "12" and null are refused, 0 and 2.5 pass. It also checks
 * repeat counts.
 */
const isFrame = (frame: unknown): boolean => Number.isFinite(frame) && (frame as number) >= 0;

/** Reads all valid entries, and reports the others. */
function readEach<T>(list: unknown, what: string, { tell }: CinematicContext, read: (record: PlainRecord) => T): T[] {
	// The number in a report is the place in the file's list, counted from 1 and including dropped
	// entries: the entry at index 2 is "Key 3", even if "Key 1" was left out.
	return listOf(list).flatMap((record, index) => {
		try {
			if (!isRecord(record)) {
				throw new Error("it isn't a JSON object");
			}
			return [read(record)];
		} catch (error) {
			// Must be rethrown before the report below, or a file of a foreign format would be
			// read as one with a few keys missing.
			if (error instanceof UnknownKeyError) {
				throw error;
			}
			tell(`${what} ${index + 1} is left out: ${(error as Error).message}.`); // only Errors are thrown here
			return [];
		}
	});
}

/**
 * The text follows "Key 3 is left out: " in `readEach`, which also adds the full stop, so it
 * starts in lower case and has none.
 */
function check(isValid: boolean, fault: string): void {
	if (!isValid) {
		throw new Error(fault);
	}
}

/** The file has a newer or foreign format. Nothing of it is used. */
class UnknownKeyError extends Error {}

/**
 * `JSON.stringify` gives undefined for undefined, which is then reported as "nothing".
 */
const noFrame = (frame: unknown) => `${JSON.stringify(frame) ?? "nothing"} is not a frame`;

/**
 * Reads a plain key or one half of a cut. The result is a copy, so the file's data doesn't change
 * and further fields, such as `type`, are kept.
 */
function readValue(record: PlainRecord, type: number): CinematicValue {
	// The halves of a cut arrive here unchecked. The message is built before `check` runs, so `?.`
	// is needed even though `isRecord` comes first.
	check(isRecord(record) && isFrame(record.frame), noFrame(record?.frame));
	const value = parseCinematicKeyValue(record.value, type);
	// The parser lets null and undefined through, which suits tangents but not the value of a key.
	check(value !== null && value !== undefined, "it has no value");
	const read: PlainRecord = { ...record, value };
	// An absent tangent isn't added to the copy. One that doesn't fit the type throws, which costs
	// the whole key.
	for (const tangent of ["inTangent", "outTangent"]) {
		if (record[tangent] !== undefined) {
			read[tangent] = parseCinematicKeyValue(record[tangent], type);
		}
	}
	return read as CinematicValue;
}

/**
 * Sorts in place, which is fine for the new arrays of `readEach`. Entries on the same frame stay
 * in the order of the file.
 */
const byFrame = <T extends { frame: number }>(keys: T[]): T[] => keys.sort((a, b) => a.frame - b.frame);

/**
 * Gives the valid keys in order of their frames. `type` is the engine's animation type, which
 * applies to tangents too. The default `silent` can be declared further down because it is first
 * read at a call.
 */
export function parseKeyFrameAnimations(list: unknown, type: number, context: CinematicContext = silent): CinematicValueKey[] {
	const frameOf = (key: CinematicValueKey) => (key.type === "cut" ? key.key1.frame : key.frame);
	return readEach(list, "Key", context, (record): CinematicValueKey => {
		if (record.type === "key") {
			return readValue(record, type) as CinematicValueKey; // the type of the record
		}
		if (record.type !== "cut") {
			throw new UnknownKeyError(`Unknown key frame type: ${record.type}`);
		}
		// If one half is invalid, the whole cut is dropped. The second half needs a valid frame of
		// its own, although that is then replaced: halves at 30 and 31 both end up at 30. On equal
		// frames, the stable sort in `toAnimationKeys` leaves `key1` before `key2`.
		const [key1, key2] = [readValue(record.key1, type), readValue(record.key2, type)];
		key2.frame = key1.frame;
		return { ...record, type: "cut", key1, key2 };
	}).sort((a, b) => frameOf(a) - frameOf(b));
}

const silent: CinematicContext = { getSound: () => null, tell: () => {} };

/** A larger number has no effect in a cinematic, but would take very long. */
const maxRepeats = 100_000;

/**
 * Returns the record itself, not a copy, so the cinematic shares it with the parsed data.
 */
function readGroup(record: PlainRecord): CinematicGroup {
	const { frame, speed, startFrame, endFrame, repeatCount = 0 } = record;
	check(isFrame(frame), noFrame(frame));
	// At speed 0 the part would never get anywhere. Negative speeds play backwards.
	check(Number.isFinite(speed) && speed !== 0, `its speed is ${JSON.stringify(speed)}`);
	// Unlike frames of the timeline, these may be negative.
	check(Number.isFinite(startFrame) && Number.isFinite(endFrame), "it names no frames of the group");
	// The default of 0 serves this check; a missing count stays missing in the result.
	check(isFrame(repeatCount) && repeatCount <= maxRepeats, `it can't repeat ${JSON.stringify(repeatCount)} times`);
	return record as CinematicGroup;
}

function readSound(record: PlainRecord): CinematicSound {
	check(isFrame(record.frame), noFrame(record.frame));
	check(Number.isFinite(record.startFrame) && Number.isFinite(record.endFrame), "it names no part of the sound");
	return record as CinematicSound;
}

/**
 * Stands for an object that the scene doesn't have, because an impulse without an object would affect everything. It also keeps
 * the id for the next save.
 */
const createMissing = (id: string): EnabledObject => ({ id, name: "Not in the scene", isEnabled: () => true, setEnabled() {} });

function readEventData(data: PlainRecord, scene: Scene, context: CinematicContext): CinematicEventData {
	const find = (id: unknown) => {
		const object = findCinematicObject(scene, id, context);
		// An event that names no object gets null. One that names an unknown object gets the
		// result of `createMissing`, so that the two cases stay distinct.
		if (object || !isText(id)) {
			return object;
		}
		context.tell("The object of an event isn't in the scene.");
		return createMissing(id);
	};
	if (data.type === "set-enabled") {
		// A missing `value` enables the object; nothing but `false` disables it.
		return { ...data, type: "set-enabled", value: data.value !== false, node: find(data.node) };
	}
	if (data.type === "apply-impulse") {
		// A missing vector becomes zero. A malformed one throws, and `readEach` then drops the
		// whole event.
		const toVector = (stored: unknown) => parseCinematicKeyValue(stored, Animation.ANIMATIONTYPE_VECTOR3) ?? Vector3.Zero();
		return {
			...data,
			type: "apply-impulse",
			radius: Number.isFinite(data.radius) ? data.radius : 0,
			mesh: find(data.mesh),
			force: toVector(data.force) as Vector3,
			contactPoint: toVector(data.contactPoint) as Vector3,
		};
	}
	// Unlike an unknown type of key, an unknown kind of event costs just this event.
	check(data.type === "event" && typeof data.eventName === "string", "it is an unknown kind of event");
	return data as CinematicEventData;
}

function readEvent(record: PlainRecord, scene: Scene, context: CinematicContext): CinematicKeyEvent {
	check(isFrame(record.frame), noFrame(record.frame));
	// Takes the raw data out of the copy. If it isn't a record, the event is kept without `data`:
	// `{ frame: 5, data: "x" }` becomes `{ frame: 5 }`.
	const { data, ...event } = record;
	return { ...(event as CinematicKeyEvent), ...(isRecord(data) && { data: readEventData(data, scene, context) }) };
}

/** Null for a track whose target isn't in the scene. */
export function parseCinematicTrack(record: PlainRecord, scene: Scene, context: CinematicContext = silent): CinematicTrack | null {
	if (!isRecord(record)) {
		context.tell("It isn't a JSON object.");
		return null;
	}
	const { node: id, propertyPath, animationGroup: groupName, animationGroupLink, animationGroupId, sound: soundId } = record;
	// An id has priority over the flags, which count only without one.
	const flag = isText(id) ? null : (["defaultRenderingPipeline", "volumetricLightScattering"] as const).find((name) => record[name]);
	const node = flag ? getCinematicTarget({ [flag]: true }) : findCinematicObject(scene, id, context);
	// Without a property path, a missing node is no reason to drop the track: it may still play
	// groups or sounds, or fire events.
	if (isText(propertyPath) && !node) {
		context.tell(`The target of "${propertyPath}" isn't in the scene.`);
		return null;
	}
	let type: number | null = null;
	try {
		type = getCinematicValueType(node, propertyPath);
	} catch (error) {
		context.tell((error as Error).message); // the path doesn't exist on the object
		return null;
	}
	const soundNode = findCinematicObject(scene, soundId, context);
	const sound = soundNode instanceof Node ? context.getSound(soundNode) : null;
	const group = isText(groupName)
		? findAnimationGroup(scene, { name: groupName, link: animationGroupLink, uniqueId: animationGroupId }, context.link)
		: null;
	// A missing sound or group is reported, but the track stays, with null in its place and its
	// list of keys intact.
	if (isText(soundId) && !sound) {
		context.tell("Its sound isn't in the scene.");
	}
	if (isText(groupName) && !group) {
		context.tell(`The animation group "${groupName}" isn't in the scene.`);
	}
	const track: CinematicTrack = { node };
	// Which lists a track has shows what it animates, so absent ones must not be set, not even to
	// an empty list. `read` is a function so that nothing is parsed or reported for them.
	const add = <K extends keyof CinematicTrack>(name: K, isThere: boolean, read: () => CinematicTrack[K]) => {
		if (isThere) {
			track[name] = read();
		}
	};
	add("propertyPath", isText(propertyPath), () => propertyPath);
	add("defaultRenderingPipeline", Boolean(record.defaultRenderingPipeline), () => true);
	add("volumetricLightScattering", Boolean(record.volumetricLightScattering), () => true);
	const hasGroups = Array.isArray(record.animationGroups);
	add("animationGroup", hasGroups, () => group ?? null);
	add("animationGroups", hasGroups, () => byFrame(readEach(record.animationGroups, "Animation", context, readGroup)));
	const hasSounds = Array.isArray(record.sounds);
	add("sound", hasSounds, () => sound);
	add("sounds", hasSounds, () => byFrame(readEach(record.sounds, "Sound", context, readSound)));
	for (const name of ["animationGroupWeight", "soundVolume"] as const) {
		add(name, true, () => parseKeyFrameAnimations(record[name], Animation.ANIMATIONTYPE_FLOAT, context));
	}
	add("keyFrameEvents", Array.isArray(record.keyFrameEvents), () =>
		byFrame(readEach(record.keyFrameEvents, "Event", context, (event) => readEvent(event, scene, context))),
	);
	// Without a type the keys can't be converted, so the track gets no such list.
	add("keyFrameAnimations", type !== null, () => parseKeyFrameAnimations(record.keyFrameAnimations, type!, context)); // checked above
	return track;
}

/** Throws when the record is not a cinematic. Tracks whose targets aren't in the scene are left out. */
export function parseCinematic(data: PlainRecord, scene: Scene, context: CinematicContext = silent): Cinematic {
	const { name, framesPerSecond, outputFramesPerSecond, tracks } = data;
	if (!Array.isArray(tracks)) {
		throw new Error("It has no list of tracks.");
	}
	const cinematic: Cinematic = {
		name,
		framesPerSecond,
		outputFramesPerSecond,
		tracks: tracks.flatMap((track, index) => {
			// Puts the track before each report, as in "Track 2: Key 3 is left out: it has no
			// value."
			const tell = (fault: string) => context.tell(`Track ${index + 1}: ${fault}`);
			return parseCinematicTrack(track, scene, { ...context, tell }) ?? [];
		}),
	};
	// Must run once per cinematic: it replaces points by their transformed ones, so a second call
	// would move them again.
	if (context.link) {
		placeInLink(cinematic, context.link);
	}
	return cinematic;
}
