import { isPlainObject } from "./otherPages.ts";

/** JSON-safe data from files, and free-form data of users. */
// biome-ignore lint/suspicious/noExplicitAny: the shape is known only to whoever wrote the record
export type PlainRecord = Record<string, any>;

export type FloatArray = number[] | Float32Array;
export type IndicesArray = number[] | Uint32Array | Uint16Array | Int32Array;

/** A deep copy of plain objects and arrays. Anything else in them (class instances, functions) is shared. */
export function CopyRecord<T>(value: T): T {
	if (Array.isArray(value)) {
		return value.map(CopyRecord) as T;
	}
	if (value === null || typeof value !== "object" || !isPlainObject(value)) {
		return value;
	}
	const copy: PlainRecord = {};
	for (const [key, item] of Object.entries(value)) {
		// Assigning this key normally would change the prototype of the copy.
		if (key === "__proto__") {
			continue;
		}
		copy[key] = CopyRecord(item);
	}
	return copy as T;
}
