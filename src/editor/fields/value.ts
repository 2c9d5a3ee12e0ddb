import { isDisposed } from "../../tools/disposed.ts";
import { inParentSpace } from "../../tools/node/parent-space.ts";
import { getInspectorPropertyValue, setInspectorEffectivePropertyValue } from "../../tools/property.ts";
import { registerUndoRedo, type StepSource } from "../../tools/undoredo.ts";

// How all fields access what they edit, and the only place where their edits are recorded.

/** Converts between the stored value and the one that a field displays. */
export interface ValueConversion {
	show(stored: never): unknown;
	store(shown: never): unknown;
}

/** A value of a live object, as a field edits it. */
export interface EditedValue {
	/** The root object that holds the value. */
	object: object;
	/** Dotted path from the object to the value, such as "position.x". */
	property: string;
	/** The owner records the edit itself in `onFinishChange`, or it can't be undone. */
	noUndoRedo?: boolean;
	/** The value isn't part of the scene, which therefore has no unsaved changes. */
	isAside?: boolean;
	source?: StepSource;
	/** Runs after each write, by the user as well as by undo and redo. */
	follow?: () => void;
	/** Runs when an edit is complete, and after its undo and redo: for updates that are too slow for each step of a drag. */
	settle?: () => void;
}

export const readValue = ({ object, property }: EditedValue): unknown => getInspectorPropertyValue(object, property);

export function writeValue({ object, property, follow }: EditedValue, value: unknown): void {
	setInspectorEffectivePropertyValue(object, property, value);
	follow?.();
}

/** Records an undo step for an edit that was already written. `release` gets the old or new value when the step can't restore it any more. */
export function recordEdit<T>(
	edited: EditedValue,
	oldValue: T,
	newValue: T,
	write = (value: T) => writeValue(edited, value),
	release?: (value: T) => void,
): void {
	const { object, noUndoRedo, isAside, source, settle } = edited;
	if (!noUndoRedo) {
		const kept = { oldValue, newValue };
		const inPlace = inParentSpace(object, edited.property);
		const apply = (which: keyof typeof kept) => () => {
			if (!isDisposed(object)) {
				inPlace(() => write(kept[which]));
			}
		};
		const end = { onLost: () => release?.(kept.newValue), onFinal: () => release?.(kept.oldValue) };
		const steps = { undo: apply("oldValue"), redo: apply("newValue"), action: settle, ...end };
		registerUndoRedo({ objects: [object], kept, ...steps, isAside, source });
	}
	settle?.();
}
