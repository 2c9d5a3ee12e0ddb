import { setImmediate } from "node:timers/promises";

const longestBatch = 4;

/**
 * Thousands of small steps in the file system, such as looks at files. One after the other, right here, they take a fifth of
 * the time that the file system's threads need for them. Only a disk that answers slowly is left to those: nobody else may
 * wait for it. `now` answers undefined for what it had better leave to `later`.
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
		const answers = isQuick ? batch.map(now) : [];
		isQuick &&= performance.now() - start < longestBatch;
		results.push(...(await Promise.all(batch.map((item, index) => answers[index] ?? later(item)))));
		await setImmediate();
	}
	return results;
}
