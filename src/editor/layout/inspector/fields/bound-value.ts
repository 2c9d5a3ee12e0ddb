import { useState } from "react";
import { getInspectorPropertyValue, setInspectorEffectivePropertyValue } from "../../../../tools/property.ts";
import { registerSimpleUndoRedo } from "../../../../tools/undoredo.ts";

interface Binding {
	object: object;
	property: string;
	noUndoRedo?: boolean;
}

export interface BoundValue<T> {
	/** What the field shows. */
	value: T;
	/** Writes into the object at once. */
	change(value: T): void;
	/** Ends the edit: one undo entry for all changes since the last one. */
	commit(value?: T): void;
}

/** The value of a field of one control: read when it is first shown or bound to something else, never watched. */
export function useBoundValue<T>({ object, property, noUndoRedo }: Binding, empty: T): BoundValue<T> {
	const read = () => {
		const value = (getInspectorPropertyValue(object, property) ?? empty) as T; // the field was chosen for this kind of value
		return { object, property, value, committed: value };
	};
	const [stored, setState] = useState(read);
	let state = stored;
	if (stored.object !== object || stored.property !== property) {
		state = read();
		setState(state);
	}
	return {
		value: state.value,
		change(value) {
			setInspectorEffectivePropertyValue(object, property, value);
			state = { ...state, value };
			setState(state);
		},
		commit(value = state.value) {
			if (value !== state.committed && !noUndoRedo) {
				registerSimpleUndoRedo({ object, property, oldValue: state.committed, newValue: value });
			}
			state = { ...state, value, committed: value };
			setState(state);
		},
	};
}
