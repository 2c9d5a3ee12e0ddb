/**
 * For objects that represent another one in its rows. The same one is returned until something else changes the object. After
 * that there is a new one, while undo steps still use the old one.
 */
export function keepWhileCurrent<K extends object, V extends { readonly isCurrent: boolean }>(make: (object: K) => V): (object: K) => V {
	const known = new WeakMap<K, V>();
	return (object) => {
		const last = known.get(object);
		if (last?.isCurrent) {
			return last;
		}
		const next = make(object);
		known.set(object, next);
		return next;
	};
}
