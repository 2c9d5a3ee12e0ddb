import { getInspectorPropertyValue, setInspectorEffectivePropertyValue } from "../property.ts";

interface Copyable {
	clone?(): unknown;
	copyFrom?(other: unknown): void;
}

/** A copy of what an animation moves; undefined where its path leads nowhere now. */
export function copyAnimatedValue(object: object, path: string): unknown {
	try {
		const value = getInspectorPropertyValue(object, path) as Copyable | null | undefined;
		return value?.clone?.() ?? value;
	} catch {
		return undefined;
	}
}

/** Puts a value back. Undefined changes nothing. */
export function restoreAnimatedValue(object: object, path: string, value: unknown): void {
	if (value === undefined) {
		return;
	}
	try {
		const present = getInspectorPropertyValue(object, path) as Copyable | null | undefined;
		// Fields of the inspector hold on to vectors and colours.
		if (value && present?.copyFrom) {
			present.copyFrom(value);
			setInspectorEffectivePropertyValue(object, path, present);
		} else {
			setInspectorEffectivePropertyValue(object, path, (value as Copyable | null)?.clone?.() ?? value);
		}
	} catch {
		// The material or the like that was moved has left the object since.
	}
}
