import { setImmediate } from "node:timers/promises";

const maxBatch = 4;

/**
 * Runs thousands of small file operations, such as `stat`. Synchronous calls, one after the other, take a fifth of the time of
 * asynchronous ones, but a slow disk would block all windows. So the rest is left to asynchronous calls if it takes long. `now`
 * returns undefined for a step that should be done by `later`.
 */
export async function takeQuickSteps<T, R>(
	items: readonly T[],
	atOnce: number,
	now: (item: T) => R | undefined,
	later: (item: T) => Promise<R>,
): Promise<R[]> {
	const results: R[] = [];
	for (let isQuick = true; results.length < items.length; ) {
		const batch = items.slice(results.length, results.length + atOnce);
		const start = performance.now();
		const answers = isQuick ? batch.map(now) : batch.map(() => undefined);
		isQuick &&= performance.now() - start < maxBatch;
		const isDone = (answers: (R | undefined)[]): answers is R[] => !answers.includes(undefined);
		results.push(...(isDone(answers) ? answers : await Promise.all(answers.map((answer, index) => answer ?? later(batch[index]!)))));
		await setImmediate();
	}
	return results;
}
