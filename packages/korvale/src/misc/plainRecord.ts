/** JSON-safe data from files, and free-form data of users. */
// biome-ignore lint/suspicious/noExplicitAny: the shape is known only to whoever wrote the record
export type PlainRecord = Record<string, any>;

export type FloatArray = number[] | Float32Array;
export type IndicesArray = number[] | Uint32Array | Uint16Array | Int32Array;

/** A copy as deep as plain records and lists go; anything else in them (class objects, functions) is shared. */
export function CopyRecord<T>(value: T): T {
	if (Array.isArray(value)) {
		return value.map(CopyRecord) as T;
	}
	if (value === null || typeof value !== "object" || Object.getPrototypeOf(value) !== Object.prototype) {
		return value;
	}
	const copy: PlainRecord = {};
	for (const [key, item] of Object.entries(value)) {
		// Written like any other, this one would change what the copy inherits.
		if (key === "__proto__") {
			continue;
		}
		copy[key] = CopyRecord(item);
	}
	return copy as T;
}
