const linked = new WeakSet<object>();

/** Says of what was read for a link that it belongs to another scene. */
export function markAsLinked(objects: Iterable<object>): void {
	for (const object of objects) {
		linked.add(object);
	}
}

/** Whether an object of any kind belongs to a linked scene. The links of the edited scene itself don't. */
export const isLinked = (object: object): boolean => linked.has(object);
