// What plug-ins use, and the editor itself does not. Names stay: plug-ins rely on them.

import { files } from "desktop-shell/page";
import { type Light, RenderTargetTexture, type Scene } from "korvale";
import { limitShadowsByRange } from "../light/shadows.ts";
import { listShown } from "../scene/contents.ts";

export * from "./effects.ts";
export * from "./volumetric-lighting.ts";

/** Redraws a shadow map that is only rendered once. Others are updated anyway. */
export function updateLightShadowMapRefreshRate(light: Light): void {
	const shadowMap = light.getShadowGenerator()?.getShadowMap();
	if (shadowMap?.refreshRate === RenderTargetTexture.REFRESHRATE_RENDER_ONCE) {
		// Assigning the same value requests a new shadow map.
		shadowMap.refreshRate = RenderTargetTexture.REFRESHRATE_RENDER_ONCE;
	}
}

/** For scenes of plug-ins. In the edited scene, all shadow maps follow every change. */
export function updateAllLights(scene: Scene): void {
	listShown(scene, "lights").forEach(updateLightShadowMapRefreshRate);
	limitShadowsByRange(scene);
}

export async function createDirectoryIfNotExist(absolutePath: string): Promise<void> {
	await files.createFolder(absolutePath);
}

export async function tryReadDir(path: string): Promise<string[]> {
	return (await files.exists(path)) ? (await files.list(path)).map((entry) => entry.name) : [];
}

/** Sorts in place, by character code of the upper-case text, so that the order is the same on every machine. */
export function sortAlphabetically<T>(array: T[], property?: keyof T): T[] {
	const keyOf = (element: T) => String(property === undefined ? element : element[property]).toUpperCase();
	const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);
	return array.sort((a, b) => compare(keyOf(a), keyOf(b)));
}

export function getCurrentCallStack(): string {
	return new Error().stack ?? "";
}
