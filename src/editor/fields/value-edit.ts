import { type EditedValue, readValue, recordEdit, writeValue } from "./value.ts";

/** The editing of one value: each change goes into the object at once, and all of them make one undo entry, or are taken back. */
export class ValueEdit<T> {
	/** What the object holds, as the field takes it. */
	value!: T;
	/** The same before the edit, and what was in the object itself: undo must not leave a 0 or an empty text where there was nothing. */
	before!: { value: T; held: unknown };

	/** `_take` turns what the object holds into a value of the field. `_onWrite` runs after each change, also when it is taken back. */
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

	/** Nobody else has changed the value since it was read or written here. */
	get isCurrent(): boolean {
		return this.value === this._take(readValue(this.edited));
	}

	/** Starts from what the object holds now: others may have changed it since it was shown. */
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
