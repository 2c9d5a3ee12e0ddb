import { paths } from "desktop-shell/page";
import { type BaseTexture, ColorGradingTexture, CubeTexture, HDRCubeTexture, type Scene, Texture } from "korvale";
import { isAsset } from "../../../assets/index.ts";
import { reloadChangedImages } from "../../../project/reload/changed-images.ts";
import { onAssetFailedObservable } from "../../../tools/failed-assets.ts";
import { configureImportedTexture } from "../../../tools/node/imported.ts";
import { toast } from "../../../ui/toaster.tsx";

export interface AcceptedTextures {
	/** Environment maps: ".env" and panoramas. */
	acceptCubeTexture?: boolean;
	/** Tables of colours. */
	accept3dlTexture?: boolean;
}

function load(path: string, scene: Scene, { acceptCubeTexture, accept3dlTexture }: AcceptedTextures): BaseTexture | null {
	// First: a flat image would be spread over each surface instead of surrounding it.
	if (acceptCubeTexture && isAsset(path, "panorama", "exr")) {
		return new HDRCubeTexture(path, scene, 512);
	}
	if (isAsset(path, "image", "bitmap", "exr")) {
		return new Texture(path, scene);
	}
	if (accept3dlTexture && isAsset(path, "colorTable")) {
		return new ColorGradingTexture(path, scene);
	}
	return acceptCubeTexture && isAsset(path, "environment") ? CubeTexture.CreateFromPrefilteredData(path, scene) : null;
}

/** The texture of a dropped file, whose image is still to be read; null for files that aren't taken. */
export function loadDroppedTexture(path: string, scene: Scene, accepted: AcceptedTextures): BaseTexture | null {
	const texture = load(path, scene, accepted);
	if (texture) {
		// Others may show the file as it was, and it shares their image.
		void reloadChangedImages(scene, path);
	}
	return texture && configureImportedTexture(texture);
}

/** Resolves once the image has been read or has failed. */
const settled = ({ internalTexture }: BaseTexture) =>
	new Promise<void>((resolve) => {
		if (!internalTexture || internalTexture.isReady || internalTexture.error !== null) {
			resolve();
		} else {
			internalTexture.onLoadedObservable.addOnce(() => resolve());
		}
	});

/** Waits for the image, so that nobody loses a texture to a file that can't be read. Null for such a file, which is told. */
export async function readDroppedTexture(path: string, scene: Scene, accepted: AcceptedTextures): Promise<BaseTexture | null> {
	const texture = loadDroppedTexture(path, scene, accepted);
	if (!texture) {
		return null;
	}
	await settled(texture);
	const { errorMessage } = texture;
	if (errorMessage === null) {
		return texture;
	}
	texture.dispose();
	onAssetFailedObservable.notify(errorMessage);
	toast.error(`"${paths.basename(path)}" can't be read as a picture.`);
	return null;
}
