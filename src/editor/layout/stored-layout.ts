import type { IJsonModel } from "flexlayout-react";
import { layoutStorageKey, layoutVersion } from "./default-layout.ts";

/** What this window has last read or stored. */
let known: string | null = null;

export function readStoredLayout(): (IJsonModel & { version?: string }) | null {
	known = localStorage.getItem(layoutStorageKey);
	return JSON.parse(known ?? "null");
}

/** A mere look at another tab doesn't replace what another window has arranged meanwhile. */
export function storeLayout(layout: IJsonModel, isArranged: boolean): void {
	if (isArranged || localStorage.getItem(layoutStorageKey) === known) {
		known = JSON.stringify({ ...layout, version: layoutVersion });
		localStorage.setItem(layoutStorageKey, known);
	}
}
