// Lists whose order means nothing, such as the meshes that cast a shadow. New elements are not appended: when two people each
// append one, git can't merge their work.

/**
 * Inserts each new element after its alphabetical predecessor. A list that starts out sorted stays sorted. An older one isn't
 * sorted as a whole, since that would conflict with elements that others add.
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

/**
 * Merges a list of ids three ways. `stored` is in the file now, `before` is what the scene held when the file was last read or
 * written here: what was added and removed since then is this window's work, everything else may be that of others.
 */
export function joinList(stored: unknown, before: unknown, now: unknown): unknown {
	if (!Array.isArray(now)) {
		return now;
	}
	const present = new Set<string>(now);
	if (!Array.isArray(stored)) {
		return sortInto([], [...present]);
	}
	const [known, then] = [new Set<string>(stored), new Set<string>(Array.isArray(before) ? before : [])];
	return sortInto(
		stored.filter((id: string) => present.has(id) || !then.has(id)),
		[...present].filter((id) => !known.has(id) && !then.has(id)),
	);
}
