import { setImmediate } from "node:timers/promises";

const maxBatch = 4;

/**
 * Thousands of small steps in the file system, such as looks at files. One after the other, right here, they take a fifth of
 * the time that the file system's threads need for them. Only a disk that answers slowly is left to those: nobody else may
 * wait for it. `now` returns undefined for what it had better leave to `later`.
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
