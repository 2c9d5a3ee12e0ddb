import type { PlainRecord } from "korvale";

// The frames of an atlas have numbers, and others get them when it grows. So files also hold their names. In an open scene only the
// numbers count.

/** For a file. As long as the atlas is missing, the names that were read stay. */
export function nameFrames(record: PlainRecord, keys: readonly string[], names: readonly string[]): PlainRecord {
	return names.length > 0 ? { ...record, frameNames: Object.fromEntries(keys.map((key) => [key, names[record[key]]])) } : { ...record };
}

/** Once the atlas is there. Frames that it lacks keep their numbers. */
export function findFrames(records: readonly PlainRecord[], names: readonly string[]): void {
	for (const record of records) {
		for (const [key, name] of Object.entries(record.frameNames ?? {})) {
			const frame = names.indexOf(name as string);
			record[key] = frame >= 0 ? frame : record[key];
		}
		delete record.frameNames;
	}
}
