/** -1 when it isn't there. What came last mostly goes first. For the others `indexOf` is many times faster than `lastIndexOf`. */
function indexInList<T>(list: readonly T[], object: T): number {
	return list.at(-1) === object ? list.length - 1 : list.indexOf(object);
}

/** False when the object is not in the list. */
export function takeOut<T>(list: T[], object: T): boolean {
	const index = indexInList(list, object);
	if (index < 0) {
		return false;
	}
	list.splice(index, 1);
	return true;
}
