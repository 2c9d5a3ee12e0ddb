import { images, paths } from "desktop-shell/page";
import { type BaseTexture, ColorGradingTexture, CubeTexture, HDRCubeTexture, type Scene, Texture } from "korvale";
import { isAsset } from "../../../assets/index.ts";
import { reloadChangedImages } from "../../../project/reload/changed-images.ts";
import { consolePanel } from "../../../tools/console-lines.ts";
import { configureImportedTexture } from "../../../tools/node/imported.ts";
import { toast } from "../../../ui/toaster.tsx";

export interface AcceptedTextures {
	/** Environment maps: ".env" and panoramas. */
	acceptCubeTexture?: boolean;
	/** Tables of colours. */
	accept3dlTexture?: boolean;
	/** The slot shows how much is let through, which pictures without alpha say with their greys. */
	isOpacity?: boolean;
}

function load(path: string, scene: Scene, { acceptCubeTexture, accept3dlTexture }: AcceptedTextures): BaseTexture | null {
	// Checked first: otherwise the image would be mapped onto each surface instead of surrounding it.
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

/** Creates the texture for a dropped file, whose image is still loading; null for unsupported files. */
export function loadDroppedTexture(path: string, scene: Scene, accepted: AcceptedTextures): BaseTexture | null {
	const texture = load(path, scene, accepted);
	if (texture) {
		// Other textures may show an older version of the file, and would share their image with this one.
		void reloadChangedImages(scene, path);
	}
	return texture && configureImportedTexture(texture);
}

/** Resolves once the image has loaded or failed. */
const settled = ({ internalTexture }: BaseTexture) =>
	new Promise<void>((resolve) => {
		if (!internalTexture || internalTexture.isReady || internalTexture.error !== null) {
			resolve();
		} else {
			internalTexture.onLoadedObservable.addOnce(() => resolve());
		}
	});

/** Waits for the image, so that a broken file never replaces a texture. In that case the user is told, and this returns null. */
export async function readDroppedTexture(path: string, scene: Scene, accepted: AcceptedTextures): Promise<BaseTexture | null> {
	const texture = loadDroppedTexture(path, scene, accepted);
	if (!texture) {
		return null;
	}
	await settled(texture);
	const { errorMessage } = texture;
	if (errorMessage === null) {
		if (accepted.isOpacity) {
			texture.getAlphaFromRGB = (await images.metadata(path).catch(() => null))?.hasAlpha === false;
		}
		return texture;
	}
	texture.dispose();
	consolePanel.error(errorMessage);
	toast.error(`"${paths.basename(path)}" can't be read as an image.`);
	return null;
}
