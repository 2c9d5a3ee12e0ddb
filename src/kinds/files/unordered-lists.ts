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

/**
 * What a list of ids is to hold in its file. `stored` holds it there, `said` is what the scene said when it was read or written last:
 * what was added and removed since then is this window's work, all else may be that of others.
 */
export function joinList(stored: unknown, said: unknown, now: unknown): unknown {
	if (!Array.isArray(now)) {
		return now;
	}
	const present = new Set<string>(now);
	if (!Array.isArray(stored)) {
		return sortInto([], [...present]);
	}
	const [known, then] = [new Set<string>(stored), new Set<string>(Array.isArray(said) ? said : [])];
	return sortInto(
		stored.filter((id: string) => present.has(id) || !then.has(id)),
		[...present].filter((id) => !known.has(id) && !then.has(id)),
	);
}

interface KnownLists {
	stored: PlainRecord;
	said: PlainRecord;
}

const knownLists = new WeakMap<object, KnownLists>();

const pick = (record: PlainRecord, keys: readonly string[]): PlainRecord => Object.fromEntries(keys.map((key) => [key, record[key]]));

/** `keys`: of the lists in the record from which the object was made. */
export function rememberLists(object: object, record: PlainRecord, keys: readonly string[]): void {
	const stored = pick(record, keys);
	knownLists.set(object, { stored, said: stored });
}

/** What the object's file held in these lists when it was last read or written here. */
export const getStoredLists = (object: object): PlainRecord => knownLists.get(object)?.stored ?? {};

/** Turns the lists in the record of an object into those of its file, where `stored` is what that holds of them by now. */
export function joinLists(object: object, record: PlainRecord, keys: readonly string[], stored = getStoredLists(object)): void {
	const now = pick(record, keys);
	const said = knownLists.get(object)?.said ?? {};
	for (const key of keys.filter((key) => key in record)) {
		record[key] = joinList(stored[key], said[key], record[key]);
	}
	knownLists.set(object, { stored: pick(record, keys), said: now });
}
