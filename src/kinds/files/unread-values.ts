import type { PlainRecord } from "korvale";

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

/** Paths of the values that can't be what a sound record of the same kind has in their places. */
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
