/**
 * For what stands in place of an object in its rows. An object has the same one until something else changes it, and then
 * another: undo goes back with the old one.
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
