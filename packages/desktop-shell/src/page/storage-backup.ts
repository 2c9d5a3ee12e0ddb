import { bootstrap } from "./bootstrap.ts";
import { send } from "./link.ts";

/** Sends changes of the local storage to the main process, which keeps a copy, because browsers may lose it. */
export function backUpStorage(): void {
	let store: Storage;
	try {
		store = localStorage;
	} catch {
		return; // there is no local storage
	}
	if (!bootstrap?.hasKeptStorage && store.length > 0) {
		send("storage.keep", Object.fromEntries(Object.entries(store)));
	}
	const { setItem, removeItem, clear } = Storage.prototype;
	Storage.prototype.setItem = function (key: string, value: string) {
		setItem.call(this, key, value);
		if (this === store) {
			send("storage.keep", { [key]: String(value) });
		}
	};
	Storage.prototype.removeItem = function (key: string) {
		removeItem.call(this, key);
		if (this === store) {
			send("storage.keep", { [key]: null });
		}
	};
	Storage.prototype.clear = function () {
		const keys = Object.keys(this);
		clear.call(this);
		if (this === store) {
			send("storage.keep", Object.fromEntries(keys.map((key) => [key, null])));
		}
	};
}
