import type { PlainRecord } from "korvale";

// Lists whose order means nothing, such as the meshes that throw a shadow. Whoever adds to one must not add at its end:
// two people who do so can't merge their work.

/**
 * Puts each new element behind the one that comes before it in the alphabet. A list that begins sorted stays so. An older one
 * isn't sorted as a whole: that could not be merged with what somebody else adds, either.
 */
export function sortInto<T>(list: readonly T[], added: readonly T[], getKey: (element: T) => string = String): T[] {
	const entries = list.map((element) => ({ key: getKey(element), element, followers: [] as T[] }));
	const first: T[] = [];
	const sorted = added.length > 0 ? entries.toSorted(byKey) : [];
	let next = 0;
	for (const { key, element } of added.map((element) => ({ key: getKey(element), element })).sort(byKey)) {
		while (next < sorted.length && sorted[next]!.key < key) {
			next++;
		}
		(sorted[next - 1]?.followers ?? first).push(element);
	}
	return [...first, ...entries.flatMap(({ element, followers }) => [element, ...followers])];
}

const byKey = (a: { key: string }, b: { key: string }) => (a.key < b.key ? -1 : Number(a.key > b.key));

/** The ids of `now`, as far as possible in the order in which they were stored. */
export function keepOrder(stored: unknown, now: unknown): unknown {
	if (!Array.isArray(now)) {
		return now;
	}
	const former: string[] = Array.isArray(stored) ? stored : [];
	const [present, known] = [new Set<string>(now), new Set(former)];
	return sortInto(
		former.filter((id) => present.has(id)),
		[...present].filter((id) => !known.has(id)),
	);
}

const storedRecords = new WeakMap<object, PlainRecord>();

/** `keys`: of the lists in the record from which the object was made. */
export function rememberOrder(object: object, record: PlainRecord, keys: readonly string[]): void {
	storedRecords.set(object, Object.fromEntries(keys.map((key) => [key, record[key]])));
}

/** For the record of an object, which may have been edited since. */
export function restoreOrder(object: object, record: PlainRecord, keys: readonly string[]): void {
	for (const key of keys.filter((key) => key in record)) {
		record[key] = keepOrder(storedRecords.get(object)?.[key], record[key]);
	}
}
