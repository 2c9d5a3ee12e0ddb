import { useEffect, useState } from "react";
import { useRedraw } from "../../ui/use-redraw.ts";
import type { EditedValue, ValueConversion } from "./value.ts";
import { ValueEdit } from "./value-edit.ts";

interface Binding extends EditedValue {
	convert?: ValueConversion;
}

/**
 * Connects one control to the value that it edits. The value is read whenever the field is drawn and not being edited; it is
 * never watched.
 */
class BoundValue<T> {
	/** What the field shows. */
	value: T;
	private readonly _edit: ValueEdit<unknown>;

	constructor(
		private _binding: Binding,
		empty: T,
		redraw: () => void,
	) {
		// Unless the field has an empty value of its own, null and undefined are kept apart, so that undo restores the right one.
		const take = (held: unknown) => (this._binding.convert ? held : (held ?? empty ?? held));
		this._edit = new ValueEdit(_binding, take, (stored) => {
			this.value = this._show(stored);
			redraw();
		});
		this.value = this._show(this._edit.value);
	}

	/** There are changes since the last commit. */
	get isEdited(): boolean {
		return this._edit.isChanged;
	}

	adopt(binding: Binding): void {
		const isSame = binding.object === this._binding.object && binding.property === this._binding.property;
		this._binding = this._edit.edited = binding;
		// Some owners replace the edited record at each change by another one with the same values. The edit then continues.
		if (!this.isEdited || !(isSame || this._edit.isCurrent)) {
			this._edit.begin();
			this.value = this._show(this._edit.value);
		}
	}

	/** Writes into the object at once. */
	change(value: T): void {
		if (!this.isEdited) {
			this._edit.begin();
		}
		const { convert } = this._binding;
		this._edit.write(convert ? convert.store(value as never) : value); // the row pairs the conversion with its kind of field
	}

	/** Ends the edit: records one undo step for all changes since the last commit. */
	commit(): void {
		this._edit.commit();
	}

	/** Reverts all changes since the last commit. */
	cancel(): void {
		this._edit.cancel();
	}

	private _show(stored: unknown): T {
		const { convert } = this._binding;
		return (convert ? convert.show(stored as never) : stored) as T; // the field was chosen for this kind of value
	}
}

export function useBoundValue<T>(binding: Binding, empty: T): BoundValue<T> {
	const redraw = useRedraw();
	const [bound] = useState(() => new BoundValue(binding, empty, redraw));
	bound.adopt(binding);
	// A panel may be rebuilt while the user is editing: the changes until then are still recorded.
	useEffect(() => () => bound.commit(), [bound]);
	return bound;
}
