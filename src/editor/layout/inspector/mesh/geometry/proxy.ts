import type { PlainRecord } from "korvale";

/**
 * Wraps a record and notifies after each write. It holds no copy, so undo steps can write through it even when the panel that
 * created it is gone.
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
