let last = 0;

/**
 * A number that no other object has: the milliseconds since 1970, or the next free number. So new objects don't get the ids of
 * objects that were saved earlier.
 */
export function NextUniqueId(): number {
	last = Math.max(last + 1, Date.now());
	return last;
}
