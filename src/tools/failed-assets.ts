import type { Texture } from "korvale";
import { consolePanel } from "./console-lines.ts";
import { reasonOf } from "./reason.ts";

/** An object of the scene lacks a file of the project, or can't read it. `what` names both. */
export const tellAssetFailure = (what: string, error: unknown): void => consolePanel.error(`${what} can't be loaded: ${reasonOf(error)}`);

/** For images that have no slot in which their failure shows. */
export function reportMissingImage(texture: Texture | null, owner: { name: string }): void {
	const internalTexture = texture?.internalTexture;
	const tell = () => internalTexture?.error && consolePanel.error(`"${owner.name}" has no image: ${internalTexture.error}`);
	internalTexture?.error ? tell() : internalTexture?.onLoadedObservable.addOnce(tell);
}
