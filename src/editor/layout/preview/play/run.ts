/** One attempt to play. After each wait, its code checks whether the attempt still counts. */
export class Run {
	private _end!: () => void;
	private _isOver = false;
	private readonly _over = new Promise<undefined>((resolve) => {
		this._end = () => resolve(undefined);
	});

	get isOver(): boolean {
		return this._isOver;
	}

	/** Loads never end once their scene is gone; the wait for them does. */
	wait<T>(work: Promise<T>): Promise<T | undefined> {
		return Promise.race([work, this._over]);
	}

	end(): void {
		this._isOver = true;
		this._end();
	}
}
