/** How many changes are kept. After more of them, checking all objects is as fast. */
const maxChanges = 200;

/** A list of the latest changes. Each reader remembers the index up to which it has read. */
export class ChangeLog<T extends object> {
	/** Weak, as some are disposed by now. */
	private _changed: WeakRef<T>[] = [];
	private _forgotten = 0;

	add(element: T): void {
		if (this._changed.length === maxChanges) {
			this.forget();
		}
		this._changed.push(new WeakRef(element));
	}

	forget(): void {
		this._forgotten = this.end;
		this._changed = [];
	}

	/** The index after the last change. */
	get end(): number {
		return this._forgotten + this._changed.length;
	}

	/** Null when the changes since that index are no longer complete. */
	since(index: number): T[] | null {
		return index < this._forgotten ? null : this._changed.slice(index - this._forgotten).flatMap((element) => element.deref() ?? []);
	}
}
