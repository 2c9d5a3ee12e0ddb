import type { PlainRecord } from "korvale";

/**
 * A view of a record that tells of each write, once the value is stored. It holds no copy: undo entries go on writing
 * through it when the panel that made it is long gone.
 */
export function getProxy<T extends PlainRecord>(record: T, onChange: (key: string, formerValue: unknown) => void): T {
	return new Proxy(record, {
		set(target, key, value) {
			const former = Reflect.get(target, key);
			Reflect.set(target, key, value);
			onChange(String(key), former);
			return true;
		},
	});
}
