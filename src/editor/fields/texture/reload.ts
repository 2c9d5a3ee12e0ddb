import type { BaseTexture, CubeTexture, Texture } from "korvale";
import { isTexture } from "../../../tools/guards/texture.ts";
import { getAssetPath } from "../../../tools/project-configuration.ts";

/** Loads the texture's image again, from its present path in the project. `onEnd` is called after success and failure. */
export function reloadTexture(texture: BaseTexture, onEnd: () => void): void {
	const isEmbedded = texture.url?.startsWith("data:") || (isTexture(texture) && texture.isFromBuffer());
	const path = isEmbedded ? null : getAssetPath(texture.url ?? "");
	if (isEmbedded || path) {
		// All textures made from files support this. The texture still refers to its file by the path in the project.
		(texture as Texture | CubeTexture).reload(path, { keepUrl: true, onLoad: onEnd, onError: onEnd });
	}
}
