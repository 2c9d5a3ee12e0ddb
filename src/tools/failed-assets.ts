import { Observable, type Texture } from "korvale";
import { reasonOf } from "./reason.ts";

/** An object of the scene lacks a file of the project, or can't read it. The text names both, for the console panel. */
export const onAssetFailedObservable = new Observable<string>();

export function tellAssetFailure(what: string, error: unknown): void {
	onAssetFailedObservable.notify(`${what} can't be loaded: ${reasonOf(error)}`);
}

/** For images that have no slot in which their failure shows. */
export function reportMissingImage(texture: Texture | null, owner: { name: string }): void {
	const internalTexture = texture?.internalTexture;
	const tell = () => internalTexture?.error && onAssetFailedObservable.notify(`"${owner.name}" has no image: ${internalTexture.error}`);
	internalTexture?.error ? tell() : internalTexture?.onLoadedObservable.addOnce(tell);
}
