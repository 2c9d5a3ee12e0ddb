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
