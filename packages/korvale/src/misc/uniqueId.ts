let last = 0;

/**
 * A number that no other object has: the milliseconds since 1970, or the next free number. So objects made today
 * don't meet the ids of objects that were stored yesterday.
 */
export function NextUniqueId(): number {
	last = Math.max(last + 1, Date.now());
	return last;
}
