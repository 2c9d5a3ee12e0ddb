import type * as core from "@recast-navigation/core";
import type * as generators from "@recast-navigation/generators";

/**
 * Both modules of Recast together. Its objects mean nothing to another copy of it, so whoever works with
 * navigation meshes gets them handed over, and a game's scripts import the very same ones.
 */
export type NavigationLibrary = typeof core & typeof generators;

/** Loads and starts it. Later calls answer at once. */
export async function loadNavigationLibrary(): Promise<NavigationLibrary> {
	const [core, generators] = await Promise.all([import("@recast-navigation/core"), import("@recast-navigation/generators")]);
	await core.init();
	return { ...core, ...generators };
}
