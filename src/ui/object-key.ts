const keys = new WeakMap<object, number>();
let last = 0;

/** A key for the rows of objects whose names and numbers may be equal. */
export function getObjectKey(object: object): number {
	const key = keys.get(object) ?? ++last;
	keys.set(object, key);
	return key;
}
