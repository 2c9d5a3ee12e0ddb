/*
 * Checks, with a `Map` in place of `localStorage`, that a layout which wasn't arranged is stored
 * only while the storage still holds what this window last read or wrote.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { layoutStorageKey } from "./default-layout.ts";
import { readStoredLayout, storeLayout } from "./stored-layout.ts";

test("a look at another tab doesn't replace what another window has arranged", () => {
	const store = new Map<string, string>();
	vi.stubGlobal("localStorage", {
		getItem: (key: string) => store.get(key) ?? null,
		setItem: (key: string, value: string) => store.set(key, value),
	});
	onTestFinished(() => void vi.unstubAllGlobals());
	const layout = (id: string) => ({ layout: { type: "row" as const, id, children: [] } });
	readStoredLayout();
	storeLayout(layout("first"), false);
	expect(readStoredLayout()).toMatchObject(layout("first"));
	// Written past `storeLayout`, so `known` still holds the text of "first" and the next store
	// without an arrangement is skipped.
	store.set(layoutStorageKey, JSON.stringify(layout("other window")));
	storeLayout(layout("second"), false);
	expect(JSON.parse(store.get(layoutStorageKey)!)).toEqual(layout("other window"));
	storeLayout(layout("third"), true);
	expect(readStoredLayout()).toMatchObject(layout("third"));
});
