import type * as core from "@recast-navigation/core";
import type * as generators from "@recast-navigation/generators";

/**
 * Both modules of Recast together. Its objects mean nothing to another copy of it, so code that works
 * with navigation meshes receives these objects, and a game's scripts import the same ones.
 */
export type NavigationLibrary = typeof core & typeof generators;

/** Loads and starts it. Later calls answer at once. */
export async function loadNavigationLibrary(): Promise<NavigationLibrary> {
	const [core, generators] = await Promise.all([import("@recast-navigation/core"), import("@recast-navigation/generators")]);
	await core.init();
	return { ...core, ...generators };
}
