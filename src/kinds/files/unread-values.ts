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

/**
 * Paths of values whose type differs from that in a valid record of the same kind. Allocates next to nothing, since it runs for
 * thousands of valid records.
 */
export function findWrongValues(record: PlainRecord, defaults: PlainRecord, path = "", found: string[] = []): string[] {
	for (const key in defaults) {
		const value = record[key];
		const expected = defaults[key];
		if (key === "metadata" || value === undefined || expected == null || (value === null && !isVector(expected))) {
			continue;
		}
		if (isRecord(value) && isRecord(expected)) {
			findWrongValues(value, expected, `${path}${key}.`, found);
		} else if (!fits(value, expected)) {
			found.push(path + key);
		}
	}
	return found;
}

const isNumber = (value: unknown) => typeof value === "number" && Number.isFinite(value);
const isVector = (value: unknown): value is number[] => Array.isArray(value) && value.length > 0 && value.every(isNumber);

function fits(value: unknown, expected: unknown): boolean {
	if (!Array.isArray(expected)) {
		return typeof expected === "number" ? isNumber(value) : typeof value === typeof expected && !Array.isArray(value);
	}
	return Array.isArray(value) && (!isVector(expected) || (value.length === expected.length && value.every(isNumber)));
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

const getAt = (record: PlainRecord, path: string[]) =>
	path.reduce<unknown>((inner, key) => (isRecord(inner) ? inner[key] : undefined), record);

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
	private readonly _types = new Map<string, { defaults: PlainRecord | null; known: Set<string> }>();

	constructor(
		/** Creates an object from a nearly empty record, to learn its defaults; null where that is not possible. */
		private readonly _make: (record: PlainRecord) => T | null,
		private readonly _serialize: (object: T) => PlainRecord,
		/** Keys for references and data, which are handled elsewhere. */
		private readonly _isPassed: (key: string) => boolean = () => false,
	) {}

	/** Returns the object, and reports the wrong values by name. */
	read(record: PlainRecord, read: (record: PlainRecord) => T | null, report: (error: Error) => void): T | null {
		const { defaults, known } = this._getType(String(record.type ?? record.customType ?? ""));
		const wrong = defaults ? findWrongValues(record, defaults) : [];
		if (wrong.length > 0) {
			report(new Error(`invalid values for ${wrong.join(", ")}. Defaults are used instead`));
		}
		const object = read(wrong.length > 0 ? leaveOut(record, wrong) : record);
		if (object && (wrong.length > 0 || this._hasNewKey(known, record))) {
			this._remember(known, record, object, wrong);
		}
		return object;
	}

	private _getType(name: string) {
		let type = this._types.get(name);
		if (!type) {
			let defaults: PlainRecord | null = null;
			try {
				const object = this._make({ type: name, customType: name, name: "", id: "" });
				defaults = object && this._serialize(object);
			} catch {
				// Objects of this class need more than a nearly empty record.
			}
			type = { defaults, known: new Set(Object.keys(defaults ?? {})) };
			this._types.set(name, type);
		}
		return type;
	}

	private _hasNewKey(known: ReadonlySet<string>, record: PlainRecord): boolean {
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

	private _remember(known: Set<string>, record: PlainRecord, object: T, wrong: string[]) {
		const before = this._serialize(object);
		for (const key of Object.keys(before)) {
			known.add(key);
		}
		const unknown = findUnknownKeys(record, before).filter(([key]) => !this._isPassed(key!));
		// What the file holds, and what the object serialized to instead.
		// A damaged id would be replaced at each opening, and its file renamed by each save.
		const restored = wrong.filter((path) => path !== "id").map((path) => path.split("."));
		const values = [...restored, ...unknown].map((path) => ({
			path,
			stored: protect(getAt(record, path)),
			before: getAt(before, path),
		}));
		if (values.length > 0) {
			const restore = (saved: PlainRecord) => {
				for (const { path, stored, before } of values) {
					const [parent, key] = [getAt(saved, path.slice(0, -1)), path.at(-1)!];
					if (isRecord(parent) && isSame(parent[key], before)) {
						parent[key] = stored;
					}
				}
			};
			rememberMissingReference(object, restore, values);
		}
	}
}
