import * as core from "@recast-navigation/core";
import * as generators from "@recast-navigation/generators";
import { Observable } from "korvale";
import type { NavigationLibrary } from "korvale-addons";

export const navigationLibrary: NavigationLibrary = { ...core, ...generators };

/** Recast's module was restarted: everything created by the old one is invalid. */
export const onNavigationRestarted = new Observable<void>();

const hasLostMemory = (error: unknown) =>
	error instanceof WebAssembly.RuntimeError || /out of memory|memory allocation|abort/i.test(String((error as Error | undefined)?.message));

/** Call it after every failure. The module is only restarted if it has run out of memory, since every later run would fail, too. */
export async function restartNavigation(error: unknown): Promise<void> {
	const isDead = hasLostMemory(error);
	if (isDead) {
		(core.Raw as { Module: unknown }).Module = undefined;
	}
	await core.init();
	if (isDead) {
		onNavigationRestarted.notify();
	}
}
