import type { PlainRecord } from "korvale";
import { rememberMissingReference } from "./missing-references.ts";

// Files may hold more than the objects made from them take in: keys of a newer version, values of a wrong type. A save
// writes such values back as they were, for as long as nobody has given the object another value there.

/** Stands for a number that no text of JSON.stringify can hold; see `writeEndless`. */
const endless = "\u0001Infinity";
const endlessInText = `"\\u0001Infinity"`;

/** A number too large for the format comes back as it was read, and not as null. */
export const writeEndless = (text: string): string => (text.includes("\\u0001") ? text.replaceAll(endlessInText, "1e999") : text);

export const isRecord = (value: unknown): value is PlainRecord => typeof value === "object" && value !== null && !Array.isArray(value);

const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);

function protect(value: unknown): unknown {
	if (typeof value === "number" && !Number.isFinite(value)) {
		return value > 0 ? endless : null;
	}
	if (Array.isArray(value)) {
		return value.map(protect);
	}
	return isRecord(value) ? Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, protect(inner)])) : value;
}

/** The text of a record that was read from a file, in part or as a whole. */
export const toTextAsRead = (record: PlainRecord, indent?: string | number): string =>
	writeEndless(JSON.stringify(protect(record), null, indent));

/**
 * Joins what a file holds with what an object says `now`. `said` is what it said when the file was read: where it says the
 * same again, the file is right.
 */
export function keepUnread(stored: unknown, said: unknown, now: unknown): unknown {
	if (isSame(said, now)) {
		return protect(stored);
	}
	if (!isRecord(stored) || !isRecord(said) || !isRecord(now)) {
		return now;
	}
	const joined: PlainRecord = {};
	for (const key of new Set([...Object.keys(stored), ...Object.keys(now)])) {
		if (Object.hasOwn(now, key)) {
			joined[key] = Object.hasOwn(stored, key) ? keepUnread(stored[key], said[key], now[key]) : now[key];
		} else if (!Object.hasOwn(said, key)) {
			joined[key] = protect(stored[key]);
		}
	}
	return joined;
}

/** Paths of the values that can't be what a sound record of the same kind has there. */
export function findWrongValues(record: PlainRecord, sound: PlainRecord, path = ""): string[] {
	return Object.entries(record).flatMap(([key, value]) => {
		const expected = Object.hasOwn(sound, key) ? sound[key] : undefined;
		if (key === "metadata" || value === null || expected === null || expected === undefined || fits(value, expected)) {
			return isRecord(value) && isRecord(expected) && key !== "metadata" ? findWrongValues(value, expected, `${path}${key}.`) : [];
		}
		return [path + key];
	});
}

const isNumber = (value: unknown) => typeof value === "number" && Number.isFinite(value);

function fits(value: unknown, expected: unknown): boolean {
	if (!Array.isArray(expected)) {
		return typeof expected === "number" ? isNumber(value) : typeof value === typeof expected && !Array.isArray(value);
	}
	const isVector = expected.length > 0 && expected.every(isNumber);
	return Array.isArray(value) && (!isVector || (value.length === expected.length && value.every(isNumber)));
}

/** The record without these values: whoever reads it takes what is usual. */
export function leaveOut(record: PlainRecord, wrong: string[]): PlainRecord {
	const copy = structuredClone(record);
	for (const path of wrong) {
		const keys = path.split(".");
		const last = keys.pop()!;
		delete keys.reduce((inner, key) => inner[key], copy)[last];
	}
	return copy;
}

/** One value of a file that an object did not take in, and what the object said instead. */
interface UnreadValue {
	path: string[];
	stored: unknown;
	said: unknown;
}

const getAt = (record: PlainRecord, path: string[]) =>
	path.reduce<unknown>((inner, key) => (isRecord(inner) ? inner[key] : undefined), record);

function setAt(record: PlainRecord, path: string[], value: unknown) {
	const parent = getAt(record, path.slice(0, -1));
	if (isRecord(parent)) {
		parent[path.at(-1)!] = value;
	}
}

/** Keys that nothing which was made from the record speaks of. Metadata and lists are kept whole by those who read them. */
function findUnknownKeys(record: PlainRecord, said: PlainRecord, path: string[] = []): string[][] {
	return Object.entries(record).flatMap(([key, value]) => {
		if (!Object.hasOwn(said, key)) {
			return [[...path, key]];
		}
		return key !== "metadata" && isRecord(value) && isRecord(said[key]) ? findUnknownKeys(value, said[key], [...path, key]) : [];
	});
}

/**
 * Watches over the records of one kind of object: leaves wrong values out before anything is made of a record, and has those
 * and unknown keys written back.
 */
export class RecordWatch<T extends object> {
	/** By class: what a sound object says, and all keys that objects have said. */
	private readonly _sound = new Map<string, PlainRecord | null>();
	private readonly _known = new Map<string, Set<string>>();

	constructor(
		/** Makes an object of hardly anything, to learn what its kind says; null where that is not possible. */
		private readonly _make: (record: PlainRecord) => T | null,
		private readonly _serialize: (object: T) => PlainRecord,
		/** Keys that stand for links and data, which are looked after elsewhere. */
		private readonly _isPassed: (key: string) => boolean = () => false,
	) {}

	/** Returns the object, and reports the wrong values by name. */
	read(record: PlainRecord, read: (record: PlainRecord) => T | null, report: (error: Error) => void): T | null {
		const type = String(record.type ?? record.customType ?? "");
		const sound = this._getSound(type);
		const wrong = sound && hasWrongValue(record, sound) ? findWrongValues(record, sound) : [];
		if (wrong.length > 0) {
			report(new Error(`wrong values for ${wrong.join(", ")}. The usual ones are shown`));
		}
		const object = read(wrong.length > 0 ? leaveOut(record, wrong) : record);
		if (object && (wrong.length > 0 || this._hasNewKey(type, record))) {
			this._remember(type, record, object, wrong);
		}
		return object;
	}

	private _getSound(type: string): PlainRecord | null {
		let sound = this._sound.get(type);
		if (sound === undefined) {
			try {
				const object = this._make({ type, customType: type, name: "", id: "" });
				sound = object && this._serialize(object);
			} catch {
				sound = null;
			}
			this._sound.set(type, sound);
			this._known.set(type, new Set(Object.keys(sound ?? {})));
		}
		return sound;
	}

	private _hasNewKey(type: string, record: PlainRecord): boolean {
		const known = this._known.get(type)!; // made with the sound record
		for (const key in record) {
			if (!known.has(key) && !this._isPassed(key)) {
				return true;
			}
			// Textures, sheens and the like may hold keys of their own.
			if (isRecord(record[key]) && key !== "metadata") {
				return true;
			}
		}
		return false;
	}

	private _remember(type: string, record: PlainRecord, object: T, wrong: string[]) {
		const said = this._serialize(object);
		const known = this._known.get(type)!; // made with the sound record
		for (const key of Object.keys(said)) {
			known.add(key);
		}
		const unknown = findUnknownKeys(record, said).filter(([key]) => !this._isPassed(key!));
		const values = [...wrong.map((path) => path.split(".")), ...unknown].map(
			(path): UnreadValue => ({ path, stored: protect(getAt(record, path)), said: getAt(said, path) }),
		);
		if (values.length > 0) {
			rememberMissingReference(
				object,
				(saved) => {
					for (const { path, stored, said } of values) {
						if (isSame(getAt(saved, path), said)) {
							setAt(saved, path, stored);
						}
					}
				},
				values,
			);
		}
	}
}

/** Quick, for the thousands that are sound. */
function hasWrongValue(record: PlainRecord, sound: PlainRecord): boolean {
	for (const key in sound) {
		const value = record[key];
		const expected = sound[key];
		if (value === undefined || value === null || expected === null || key === "metadata") {
			continue;
		}
		if (isRecord(value) && isRecord(expected) ? hasWrongValue(value, expected) : !fits(value, expected)) {
			return true;
		}
	}
	return false;
}
