/**
 * Returns -1 if the object isn't in the list. Checks the end first, because recently added objects are often removed first. For
 * all others, `indexOf` is many times faster than `lastIndexOf`.
 */
function indexInList<T>(list: readonly T[], object: T): number {
	return list.at(-1) === object ? list.length - 1 : list.indexOf(object);
}

/** Returns false when the object isn't in the list. */
export function takeOut<T>(list: T[], object: T): boolean {
	const index = indexInList(list, object);
	if (index < 0) {
		return false;
	}
	list.splice(index, 1);
	return true;
}
