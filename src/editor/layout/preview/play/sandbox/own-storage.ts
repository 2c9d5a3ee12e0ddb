/** A part of a storage that looks like a whole one: it has only the keys that begin with `prefix`, and shows them without it. */
export function createOwnStorage(storage: Storage, prefix: string): Storage {
	const listKeys = () => Object.keys(storage).flatMap((key) => (key.startsWith(prefix) ? [key.slice(prefix.length)] : []));
	const read = (key: unknown) => storage.getItem(`${prefix}${key}`);
	const methods: Storage = {
		get length() {
			return listKeys().length;
		},
		key: (index) => listKeys()[index] ?? null,
		getItem: read,
		setItem: (key, value) => storage.setItem(`${prefix}${key}`, value),
		removeItem: (key) => storage.removeItem(`${prefix}${key}`),
		clear: () => listKeys().forEach(methods.removeItem),
	};
	// Games also write `localStorage.round = 1`.
	return new Proxy(Object.create(methods), {
		get: (_, key) => Reflect.get(methods, key) ?? (typeof key === "string" ? (read(key) ?? undefined) : undefined),
		has: (_, key) => key in methods || (typeof key === "string" && read(key) !== null),
		set(_, key, value) {
			methods.setItem(String(key), value);
			return true;
		},
		deleteProperty(_, key) {
			methods.removeItem(String(key));
			return true;
		},
		ownKeys: listKeys,
		getOwnPropertyDescriptor(_, key) {
			const value = typeof key === "string" ? read(key) : null;
			return value === null ? undefined : { value, writable: true, enumerable: true, configurable: true };
		},
	});
}
