import { getInspectorPropertyValue, setInspectorEffectivePropertyValue } from "../property.ts";

interface Copyable {
	clone?(): unknown;
	copyFrom?(other: unknown): void;
}

/** A copy of an animated value; undefined if its path no longer exists. */
export function copyAnimatedValue(object: object, path: string): unknown {
	try {
		const value = getInspectorPropertyValue(object, path) as Copyable | null | undefined;
		return value?.clone?.() ?? value;
	} catch {
		return undefined;
	}
}

/** Restores a value. Undefined changes nothing. */
export function restoreAnimatedValue(object: object, path: string, value: unknown): void {
	if (value === undefined) {
		return;
	}
	try {
		const present = getInspectorPropertyValue(object, path) as Copyable | null | undefined;
		// Copied in place: fields of the inspector refer to vectors and colours.
		if (value && present?.copyFrom) {
			present.copyFrom(value);
			setInspectorEffectivePropertyValue(object, path, present);
		} else {
			setInspectorEffectivePropertyValue(object, path, (value as Copyable | null)?.clone?.() ?? value);
		}
	} catch {
		// The object has lost the material, or other part, that was animated.
	}
}
