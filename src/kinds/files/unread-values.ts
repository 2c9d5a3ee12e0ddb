import type { PlainRecord } from "korvale";
import { rememberMissingReference } from "./missing-references.ts";

// Files may hold values that the objects made from them can't take: keys of a newer version, or values of a wrong type. A save
// writes these back as they were, unless somebody has changed the object's value since.

/** Stands for a number that JSON.stringify can't write; see `writeEndless`. */
const endless = "\u0001Infinity";
const endlessInText = `"\\u0001Infinity"`;

/** Writes numbers that are too large for JSON as they were read, and not as null. */
export const writeEndless = (text: string): string => (text.includes("\\u0001") ? text.replaceAll(endlessInText, "1e999") : text);

export const isRecord = (value: unknown): value is PlainRecord => typeof value === "object" && value !== null && !Array.isArray(value);

const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);

/** So that a number that is too large for JSON can be written as it was read. */
export function protect(value: unknown): unknown {
	if (typeof value === "number" && !Number.isFinite(value)) {
		return value > 0 ? endless : null;
	}
	if (Array.isArray(value)) {
		return value.map(protect);
	}
	return isRecord(value) ? Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, protect(inner)])) : value;
}

/** The text of a record that was read from a file, or of a part of one. */
export const toTextAsRead = (record: PlainRecord, indent?: string | number): string =>
	writeEndless(JSON.stringify(protect(record), null, indent));

/**
 * Keys of the file in its order, and new ones where `now` has them. At the end they would move at the next opening, in a file that
 * nobody has edited.
 */
export function joinKeys(stored: PlainRecord, now: PlainRecord): string[] {
	const first: string[] = [];
	const followers = new Map<string, string[]>();
	let added = first;
	for (const key of Object.keys(now)) {
		if (Object.hasOwn(stored, key)) {
			added = [];
			followers.set(key, added);
		} else {
			added.push(key);
		}
	}
	return [...first, ...Object.keys(stored).flatMap((key) => [key, ...(followers.get(key) ?? [])])];
}

/** Paths of values whose type differs from that in a valid record of the same kind. */
export function findWrongValues(record: PlainRecord, defaults: PlainRecord, path = ""): string[] {
	return Object.entries(record).flatMap(([key, value]) => {
		const expected = Object.hasOwn(defaults, key) ? defaults[key] : undefined;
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

/** The record without these values, so that the object keeps its defaults. */
export function leaveOut(record: PlainRecord, wrong: string[]): PlainRecord {
	const copy = structuredClone(record);
	for (const path of wrong) {
		const keys = path.split(".");
		const last = keys.pop()!;
		delete keys.reduce((inner, key) => inner[key], copy)[last];
	}
	return copy;
}

/** A value of a file that the object didn't take, and what the object serialized to instead. */
interface UnreadValue {
	path: string[];
	stored: unknown;
	before: unknown;
}

const getAt = (record: PlainRecord, path: string[]) =>
	path.reduce<unknown>((inner, key) => (isRecord(inner) ? inner[key] : undefined), record);

function setAt(record: PlainRecord, path: string[], value: unknown) {
	const parent = getAt(record, path.slice(0, -1));
	if (isRecord(parent)) {
		parent[path.at(-1)!] = value;
	}
}

/** Keys that the object created from the record doesn't write. Metadata and lists are preserved by their own readers. */
function findUnknownKeys(record: PlainRecord, before: PlainRecord, path: string[] = []): string[][] {
	return Object.entries(record).flatMap(([key, value]) => {
		if (!Object.hasOwn(before, key)) {
			return [[...path, key]];
		}
		return key !== "metadata" && isRecord(value) && isRecord(before[key]) ? findUnknownKeys(value, before[key], [...path, key]) : [];
	});
}

/**
 * Checks the records of one kind of object: wrong values are left out before an object is created, and are written back together
 * with unknown keys.
 */
export class RecordWatch<T extends object> {
	/** By class: what a default object serializes to, and all keys that objects have written so far. */
	private readonly _defaults = new Map<string, PlainRecord | null>();
	private readonly _known = new Map<string, Set<string>>();

	constructor(
		/** Creates an object from a nearly empty record, to learn its defaults; null where that is not possible. */
		private readonly _make: (record: PlainRecord) => T | null,
		private readonly _serialize: (object: T) => PlainRecord,
		/** Keys for references and data, which are handled elsewhere. */
		private readonly _isPassed: (key: string) => boolean = () => false,
	) {}

	/** Returns the object, and reports the wrong values by name. */
	read(record: PlainRecord, read: (record: PlainRecord) => T | null, report: (error: Error) => void): T | null {
		const type = String(record.type ?? record.customType ?? "");
		const defaults = this._getDefaults(type);
		const wrong = defaults && hasWrongValue(record, defaults) ? findWrongValues(record, defaults) : [];
		if (wrong.length > 0) {
			report(new Error(`invalid values for ${wrong.join(", ")}. Defaults are used instead`));
		}
		const object = read(wrong.length > 0 ? leaveOut(record, wrong) : record);
		if (object && (wrong.length > 0 || this._hasNewKey(type, record))) {
			this._remember(type, record, object, wrong);
		}
		return object;
	}

	private _getDefaults(type: string): PlainRecord | null {
		let defaults = this._defaults.get(type);
		if (defaults === undefined) {
			try {
				const object = this._make({ type, customType: type, name: "", id: "" });
				defaults = object && this._serialize(object);
			} catch {
				defaults = null;
			}
			this._defaults.set(type, defaults);
			this._known.set(type, new Set(Object.keys(defaults ?? {})));
		}
		return defaults;
	}

	private _hasNewKey(type: string, record: PlainRecord): boolean {
		const known = this._known.get(type)!; // made with the defaults
		for (const key in record) {
			if (!known.has(key) && !this._isPassed(key)) {
				return true;
			}
			// Nested records of textures and the like may have new keys, too.
			if (isRecord(record[key]) && key !== "metadata") {
				return true;
			}
		}
		return false;
	}

	private _remember(type: string, record: PlainRecord, object: T, wrong: string[]) {
		const before = this._serialize(object);
		const known = this._known.get(type)!; // made with the defaults
		for (const key of Object.keys(before)) {
			known.add(key);
		}
		const unknown = findUnknownKeys(record, before).filter(([key]) => !this._isPassed(key!));
		const values = [...wrong.map((path) => path.split(".")), ...unknown].map(
			(path): UnreadValue => ({ path, stored: protect(getAt(record, path)), before: getAt(before, path) }),
		);
		if (values.length > 0) {
			rememberMissingReference(
				object,
				(saved) => {
					for (const { path, stored, before } of values) {
						if (isSame(getAt(saved, path), before)) {
							setAt(saved, path, stored);
						}
					}
				},
				values,
			);
		}
	}
}

/** Fast, since it runs for thousands of valid records. */
function hasWrongValue(record: PlainRecord, defaults: PlainRecord): boolean {
	for (const key in defaults) {
		const value = record[key];
		const expected = defaults[key];
		if (value === undefined || value === null || expected === null || key === "metadata") {
			continue;
		}
		if (isRecord(value) && isRecord(expected) ? hasWrongValue(value, expected) : !fits(value, expected)) {
			return true;
		}
	}
	return false;
}
