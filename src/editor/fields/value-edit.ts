import { type EditedValue, readValue, recordEdit, writeValue } from "./value.ts";

/** The edit of a single value: changes are written to the object at once, and are then either recorded as one undo step or reverted. */
export class ValueEdit<T> {
	/** The object's value, converted for the field. */
	value!: T;
	/** The value before the edit, converted and as it was stored: if there was none, undo must not leave a 0 or an empty text. */
	before!: { value: T; held: unknown };

	/** `_take` converts the stored value for the field. `_onWrite` runs after each write, including when the edit is reverted. */
	constructor(
		public edited: EditedValue,
		private readonly _take: (held: unknown) => T,
		private readonly _onWrite: (value: T) => void,
	) {
		this.begin();
	}

	get isChanged(): boolean {
		return this.value !== this.before.value;
	}

	/** Whether the value is still the one that was last read or written here. */
	get isCurrent(): boolean {
		return this.value === this._take(readValue(this.edited));
	}

	/** Starts from the present value, which may have changed since it was displayed. */
	begin(): void {
		const held = readValue(this.edited);
		this.value = this._take(held);
		this.before = { value: this.value, held };
	}

	write(value: T, held: unknown = value): void {
		this.value = value;
		writeValue(this.edited, held);
		this._onWrite(value);
	}

	commit(): void {
		const { value, before } = this;
		this.before = { value, held: value };
		if (value !== before.value) {
			recordEdit(this.edited, before.held, value);
		}
	}

	cancel(): void {
		if (this.isChanged) {
			this.write(this.before.value, this.before.held);
		}
	}
}
