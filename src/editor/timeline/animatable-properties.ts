import { getAnimationTypeForObject } from "korvale-editor-tools";

/** Saved files find each other by it. */
export const unanimatedName = "uniqueId";

/** The paths of all values inside an object that can be animated; each stands before those below it. */
export function getAllAnimatableProperties(object: object, depth = 5, met = new Set<object>()): string[] {
	const paths: string[] = [];
	for (const key of Object.keys(object)) {
		// A private field is offered under the name of its accessor.
		const name = key.startsWith("_") ? key.slice(key.lastIndexOf("_") + 1) : key;
		const value = (object as Record<string, unknown>)[name];
		if (value === null || value === undefined || name === unanimatedName) {
			continue;
		}
		if (getAnimationTypeForObject(value) !== null) {
			paths.push(name);
		}
		if (typeof value === "object" && !Array.isArray(value) && !met.has(value)) {
			met.add(value);
			if (depth > 0) {
				paths.push(...getAllAnimatableProperties(value, depth - 1, met).map((path) => `${name}.${path}`));
			}
		}
	}
	return paths;
}
