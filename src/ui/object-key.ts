const keys = new WeakMap<object, number>();
let last = 0;

/** A unique key for each object, for rows of objects whose names and ids may be equal. */
export function getObjectKey(object: object): number {
	const key = keys.get(object) ?? ++last;
	keys.set(object, key);
	return key;
}
