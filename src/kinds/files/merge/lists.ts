import type { PlainRecord } from "korvale";
import { isRecord } from "../unread-values.ts";

type Key = string | number;

/** What else tells a record of a list from the others: whom it belongs to. */
const targets = ["targetId", "cameraId", "node", "propertyPath", "animationGroup", "sound", "key", "nameOrPath", "targetProperty"];

const identities: ((record: PlainRecord) => unknown)[] = [
	({ id }) => id,
	({ uniqueId }) => uniqueId,
	({ name }) => name,
	(record) => {
		const known = [record, record.animation].flatMap((part) => targets.map((key) => part?.[key]).filter((value) => value !== undefined));
		return known.length > 0 ? known.join(" ") : undefined;
	},
	({ frame, gradient, key1 }) => frame ?? gradient ?? key1?.frame,
];

/** How to find an element of one list in the others. Null where a list is one value, such as a vector. */
export function findIdentity(
	lists: readonly (readonly unknown[])[],
	isUnordered: boolean,
): ((element: unknown, index: number) => Key) | null {
	const all = lists.flat();
	if (isUnordered && all.every((element) => typeof element === "string")) {
		return String;
	}
	if (!all.every(isRecord)) {
		return null;
	}
	for (const identify of identities) {
		const isUnique = (list: readonly unknown[]) => {
			const keys = new Set(list.map((element) => identify(element as PlainRecord))); // all are records
			return keys.size === list.length && [...keys].every((key) => typeof key === "string" || typeof key === "number");
		};
		if (lists.every(isUnique)) {
			return (element) => identify(element as PlainRecord) as Key; // as was just checked
		}
	}
	return lists.every(({ length }) => length === lists[0]!.length) ? (_, index) => index : null;
}

/** All elements of both in the order that was changed last. What only one of them has follows its predecessor there. */
export function joinOrders(before: readonly Key[], theirs: readonly Key[], ours: readonly Key[]): Key[] {
	const pickFrom = (list: readonly Key[], others: ReadonlySet<Key>) => list.filter((key) => others.has(key)).join("\n");
	const isSortedHere = pickFrom(before, new Set(ours)) !== pickFrom(ours, new Set(before));
	const [order, others] = isSortedHere ? [ours, theirs] : [theirs, ours];
	const known = new Set(order);
	const joined = [...order];
	for (const [index, key] of others.entries()) {
		if (!known.has(key)) {
			joined.splice(joined.indexOf(others[index - 1]!) + 1, 0, key);
		}
	}
	// Such as frames, which may have come between each other.
	const isAscending = (list: readonly Key[]) => list.every((key, index) => typeof key === "number" && !(Number(list[index - 1]) >= key));
	return isAscending(theirs) && isAscending(ours) ? joined.sort((a, b) => Number(a) - Number(b)) : joined;
}

/**
 * For lists whose order means nothing, such as the meshes that cast a shadow: inserts each new element after its alphabetical
 * predecessor. If two people each appended one, git couldn't merge their work. An older list isn't sorted as a whole, since that
 * would conflict with elements that others add.
 */
export function sortInto(list: readonly Key[], added: readonly Key[]): Key[] {
	const followers = new Map<Key | null, Key[]>([null, ...list].map((key) => [key, []]));
	let predecessor: Key | null = null;
	for (const key of added.length > 0 ? [...list, ...added].sort() : []) {
		if (followers.has(key)) {
			predecessor = key;
		} else {
			followers.get(predecessor)!.push(key); // each has a list
		}
	}
	return [...followers].flatMap(([key, next]) => (key === null ? next : [key, ...next]));
}
