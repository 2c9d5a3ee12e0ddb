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
	private _stored: unknown;
	private _committed: unknown;
	/** The same at the last commit, but without an empty value in place of a missing one: undo brings none into a file. */
	private _original: unknown;

	constructor(
		private _binding: Binding,
		private readonly _empty: T,
		private readonly _redraw: () => void,
	) {
		this._stored = this._committed = this._read();
		this.value = this._show(this._stored);
	}

	/** Something was changed since the last commit. */
	get isEdited(): boolean {
		return this._stored !== this._committed;
	}

	adopt(binding: Binding): void {
		const isSame = binding.object === this._binding.object && binding.property === this._binding.property;
		this._binding = binding;
		// Some owners answer each change with a new record of the same values; the edit then goes on.
		if (!this.isEdited || (!isSame && this._stored !== this._read())) {
			this._stored = this._committed = this._read();
			this.value = this._show(this._stored);
		}
	}

	/** Writes into the object at once. */
	change(value: T): void {
		if (!this.isEdited) {
			// Others may have changed it since it was shown.
			this._committed = this._read();
			this._original = readValue(this._binding);
		}
		const { convert } = this._binding;
		this._write(convert ? convert.store(value as never) : value); // the row pairs the conversion with its kind of field
	}

	/** Ends the edit: one undo entry for all changes since the last one. */
	commit(): void {
		const before = this._committed;
		this._committed = this._stored;
		if (this._stored !== before) {
			recordEdit(this._binding, this._original, this._stored);
		}
	}

	/** Forgets what came since the last commit. */
	cancel(): void {
		if (this.isEdited) {
			this._write(this._committed, this._original);
		}
	}

	private _write(stored: unknown, written = stored) {
		this._stored = stored;
		this.value = this._show(stored);
		writeValue(this._binding, written);
		this._redraw();
	}

	private _read(): unknown {
		// Without an empty value of its own, a field tells null from a missing value, and undo brings back the right one.
		const value = readValue(this._binding);
		return this._binding.convert ? value : (value ?? this._empty ?? value);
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
	// A panel may be rebuilt under the user's hands: what was changed until then is an edit too.
	useEffect(() => () => bound.commit(), [bound]);
	return bound;
}
