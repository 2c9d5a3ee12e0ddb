/** So many changes are kept. Whoever missed more is as quick by looking at everything. */
const maxChanges = 200;

/** What changed, in its order. Readers remember how far they have read. */
export class ChangeLog<T> {
	private _changed: T[] = [];
	private _forgotten = 0;

	add(element: T): void {
		if (this._changed.length === maxChanges) {
			this.forget();
		}
		this._changed.push(element);
	}

	/** What changed may be gone, and stays in memory as long as it is kept here. */
	forget(): void {
		this._forgotten = this.end;
		this._changed = [];
	}

	/** The index after the last change. */
	get end(): number {
		return this._forgotten + this._changed.length;
	}

	/** Null when some of the changes since that index are forgotten. */
	since(index: number): T[] | null {
		return index < this._forgotten ? null : this._changed.slice(index - this._forgotten);
	}
}
