/** Runs an action on every item, a limited number at a time. Ends when all have ended; an error of the action ends it early. */
export async function forEachPooled<T>(items: Iterable<T>, limit: number, action: (item: T) => Promise<unknown>): Promise<void> {
	const iterator = items[Symbol.iterator]();
	const run = async () => {
		for (let next = iterator.next(); !next.done; next = iterator.next()) {
			await action(next.value);
		}
	};
	await Promise.all(Array.from({ length: limit }, run));
}
