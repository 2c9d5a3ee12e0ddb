import { useEffect, useReducer, useState } from "react";
import { getInspectorPropertyValue, setInspectorEffectivePropertyValue } from "../../tools/property.ts";
import { registerSimpleUndoRedo } from "../../tools/undoredo.ts";

interface Binding {
	object: object;
	property: string;
	noUndoRedo?: boolean;
}

/** The value of a field of one control: read when it is first shown or bound to something else, never watched. */
class BoundValue<T> {
	/** What the field shows. */
	value: T;
	/** What it was at the last commit. */
	committed: T;

	constructor(
		private binding: Binding,
		private readonly empty: T,
		private readonly redraw: () => void,
	) {
		this.value = this.committed = this.read();
	}

	adopt(binding: Binding): void {
		const isSame = binding.object === this.binding.object && binding.property === this.binding.property;
		this.binding = binding;
		// Some owners answer each change with a new record of the same values; the edit then goes on.
		if (!isSame && !(this.value !== this.committed && this.value === this.read())) {
			this.value = this.committed = this.read();
		}
	}

	/** Writes into the object at once. */
	change(value: T): void {
		this.value = value;
		setInspectorEffectivePropertyValue(this.binding.object, this.binding.property, value);
		this.redraw();
	}

	/** Ends the edit: one undo entry for all changes since the last one. */
	commit(): void {
		const { object, property, noUndoRedo } = this.binding;
		if (this.value !== this.committed && !noUndoRedo) {
			registerSimpleUndoRedo({ object, property, oldValue: this.committed, newValue: this.value });
		}
		this.committed = this.value;
	}

	private read(): T {
		const value = getInspectorPropertyValue(this.binding.object, this.binding.property);
		// Without an empty value of its own, a field tells null from a missing value, and undo brings back the right one.
		return (value ?? this.empty ?? value) as T; // the field was chosen for this kind of value
	}
}

export function useBoundValue<T>(binding: Binding, empty: T): BoundValue<T> {
	const [, redraw] = useReducer((count: number) => count + 1, 0);
	const [bound] = useState(() => new BoundValue(binding, empty, redraw));
	bound.adopt(binding);
	// A panel may be rebuilt under the user's hands: what was changed until then is an edit too.
	useEffect(() => () => bound.commit(), [bound]);
	return bound;
}
