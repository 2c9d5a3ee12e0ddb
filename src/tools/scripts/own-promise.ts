type Task = (...values: unknown[]) => unknown;

/**
 * The `Promise` for code that is compiled with `ownPromise`. Once `isOver` says so, nothing after an `await` of that code runs any
 * more. Its page, which may be in a frame, hears of rejections.
 */
export const createOwnPromise = (isOver: () => boolean, PagePromise = Promise) => {
	const unlessOver =
		(task: Task): Task =>
		(...values) =>
			isOver() || task(...values);
	return class extends PagePromise<unknown> {
		// biome-ignore lint/suspicious/noThenProperty: each `await` of the code calls it
		override then(onDone?: Task | null, onFailed?: Task | null): Promise<never> {
			const next = super.then(onDone && unlessOver(onDone), onFailed && unlessOver(onFailed));
			return next as Promise<never>; // such code is not typed
		}
		/** Promises of the editor's functions count, too, and those of a game's page. */
		static override [Symbol.hasInstance](value: unknown): boolean {
			return Object.prototype.toString.call(value) === "[object Promise]";
		}
	};
};
