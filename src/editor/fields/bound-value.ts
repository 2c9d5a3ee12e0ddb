import { useEffect, useState } from "react";
import { useRedraw } from "../../ui/use-redraw.ts";
import { type EditedValue, readValue, recordEdit, type ValueConversion, writeValue } from "./value.ts";

interface Binding extends EditedValue {
	convert?: ValueConversion;
}

/** The value of a field of one control: read whenever the field is drawn and nobody edits it, never watched. */
class BoundValue<T> {
	/** What the field shows. */
	value: T;
	/** What the object holds, now and at the last commit. */
	private stored: unknown;
	private committed: unknown;
	/** The same at the last commit, but without an empty value in place of a missing one: undo brings none into a file. */
	private original: unknown;

	constructor(
		private binding: Binding,
		private readonly empty: T,
		private readonly redraw: () => void,
	) {
		this.stored = this.committed = this.read();
		this.value = this.show(this.stored);
	}

	/** Something was changed since the last commit. */
	get isEdited(): boolean {
		return this.stored !== this.committed;
	}

	adopt(binding: Binding): void {
		const isSame = binding.object === this.binding.object && binding.property === this.binding.property;
		this.binding = binding;
		// Some owners answer each change with a new record of the same values; the edit then goes on.
		if (!this.isEdited || (!isSame && this.stored !== this.read())) {
			this.stored = this.committed = this.read();
			this.value = this.show(this.stored);
		}
	}

	/** Writes into the object at once. */
	change(value: T): void {
		if (!this.isEdited) {
			// Others may have changed it since it was shown.
			this.committed = this.read();
			this.original = readValue(this.binding);
		}
		const { convert } = this.binding;
		this.write(convert ? convert.store(value as never) : value); // the row pairs the conversion with its kind of field
	}

	/** Ends the edit: one undo entry for all changes since the last one. */
	commit(): void {
		const before = this.committed;
		this.committed = this.stored;
		if (this.stored !== before) {
			recordEdit(this.binding, this.original, this.stored);
		}
	}

	/** Forgets what came since the last commit. */
	cancel(): void {
		if (this.isEdited) {
			this.write(this.committed, this.original);
		}
	}

	private write(stored: unknown, written = stored) {
		this.stored = stored;
		this.value = this.show(stored);
		writeValue(this.binding, written);
		this.redraw();
	}

	private read(): unknown {
		// Without an empty value of its own, a field tells null from a missing value, and undo brings back the right one.
		const value = readValue(this.binding);
		return this.binding.convert ? value : (value ?? this.empty ?? value);
	}

	private show(stored: unknown): T {
		const { convert } = this.binding;
		return (convert ? convert.show(stored as never) : stored) as T; // the field was chosen for this kind of value
	}
}

export function useBoundValue<T>(binding: Binding, empty: T): BoundValue<T> {
	const redraw = useRedraw();
	const [bound] = useState(() => new BoundValue(binding, empty, redraw));
	bound.adopt(binding);
	// A panel may be rebuilt under the user's hands: what was changed until then is an edit too.
	useEffect(() => () => bound.commit(), [bound]);
	return bound;
}
