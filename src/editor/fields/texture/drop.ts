import { paths } from "desktop-shell/page";
import { type BaseTexture, ColorGradingTexture, CubeTexture, HDRCubeTexture, type Scene, Texture } from "korvale";
import { configureImportedTexture } from "../../../tools/node/imported.ts";

export interface AcceptedTextures {
	/** Surroundings: ".env" and ".hdr". */
	acceptCubeTexture?: boolean;
	/** Tables of colours. */
	accept3dlTexture?: boolean;
}

const imageExtensions = new Set([".png", ".webp", ".jpg", ".jpeg", ".bmp", ".exr"]);

function load(path: string, scene: Scene, { acceptCubeTexture, accept3dlTexture }: AcceptedTextures): BaseTexture | null {
	const extension = paths.extname(path).toLowerCase();
	if (imageExtensions.has(extension)) {
		return new Texture(path, scene);
	}
	if (extension === ".3dl" && accept3dlTexture) {
		return new ColorGradingTexture(path, scene);
	}
	if (extension === ".env" && acceptCubeTexture) {
		return CubeTexture.CreateFromPrefilteredData(path, scene);
	}
	return extension === ".hdr" && acceptCubeTexture ? new HDRCubeTexture(path, scene, 512) : null;
}

/** The texture of a dropped file; null for files that a slot doesn't take. */
export function loadDroppedTexture(path: string, scene: Scene, accepted: AcceptedTextures): BaseTexture | null {
	const texture = load(path, scene, accepted);
	return texture && configureImportedTexture(texture);
}
