/** Identifies an observer. */
export interface Observer<T> {
	callback: (payload: T) => void;
	once: boolean;
}

/**
 * An event that doesn't depend on a scene. All events of the engine use this class. Its methods stay on the prototype, so that
 * replacing `add`, `addOnce`, `remove` or `clear` there affects every observer of the page.
 */
export class Observable<T = void> {
	private _observers: Observer<T>[] = [];
	private _notifying = 0;

	/** `_onAwaited` is called when an observer is added. */
	constructor(private readonly _onAwaited?: () => void) {}

	add(callback: (payload: T) => void): Observer<T> {
		return this._register({ callback, once: false });
	}

	addOnce(callback: (payload: T) => void): Observer<T> {
		return this._register({ callback, once: true });
	}

	remove(target: Observer<T> | ((payload: T) => void) | null | undefined): boolean {
		const index = this._observers.findIndex((observer) => observer === target || observer.callback === target);
		if (index < 0) {
			return false;
		}
		this._ownList().splice(index, 1);
		return true;
	}

	clear(): void {
		this._observers = [];
	}

	/**
	 * Notifies the observers in the order in which they were added. Observers that are removed meanwhile are skipped, new ones
	 * wait for the next event.
	 */
	notify(payload?: T): void {
		const observers = this._observers;
		if (observers.length === 0) {
			return;
		}
		this._notifying++;
		try {
			for (const observer of observers) {
				if (observers !== this._observers && !this._observers.includes(observer)) {
					continue;
				}
				if (observer.once) {
					this.remove(observer);
				}
				observer.callback(payload as T); // events without payload are of type void
			}
		} finally {
			this._notifying--;
		}
	}

	hasObservers(): boolean {
		return this._observers.length > 0;
	}

	private _register(observer: Observer<T>): Observer<T> {
		this._ownList().push(observer);
		this._onAwaited?.();
		return observer;
	}

	/** The list to change: a copy if the current one is being iterated. */
	private _ownList(): Observer<T>[] {
		if (this._notifying > 0) {
			this._observers = this._observers.slice();
		}
		return this._observers;
	}
}
