/** Tells whether two lists hold the same objects in the same order. */
export function isSameList(a: readonly object[], b: readonly object[]): boolean {
	if (a.length !== b.length) {
		return false;
	}
	for (let index = 0; index < a.length; index++) {
		if (a[index] !== b[index]) {
			return false;
		}
	}
	return true;
}
