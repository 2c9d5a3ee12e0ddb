import type { ViewSnapshot } from "../frame/viewSnapshot.ts";

/** Adds all values of an effect, its stages and colours included. Of what is described elsewhere, only which one it is. */
export function describeValues(object: object, snapshot: ViewSnapshot): void {
	// Without a list of them: this is done for each frame.
	for (const name in object) {
		const value = (object as Record<string, unknown>)[name];
		if (typeof value === "number") {
			snapshot.add(value);
		} else if (typeof value === "boolean") {
			snapshot.add(value ? 1 : 0);
		} else if (value && typeof value === "object") {
			const { uniqueId } = value as { uniqueId?: unknown };
			typeof uniqueId === "number" ? snapshot.add(uniqueId) : describeValues(value, snapshot);
		} else if (value === null) {
			snapshot.add(Number.NEGATIVE_INFINITY);
		}
	}
}
