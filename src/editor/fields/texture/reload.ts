import type { BaseTexture, CubeTexture, Texture } from "korvale";
import { isTexture } from "../../../tools/guards/texture.ts";
import { getAssetPath } from "../../../tools/project-configuration.ts";

/** Reads the texture's image again, from where the project has it now. `onEnd` hears of success and failure. */
export function reloadTexture(texture: BaseTexture, onEnd: () => void): void {
	const isEmbedded = texture.url?.startsWith("data:") || (isTexture(texture) && texture.isFromBuffer());
	const path = isEmbedded ? null : getAssetPath(texture.url ?? "");
	if (isEmbedded || path) {
		// All kinds that files give can do this. The texture goes on naming its file by the path in the project.
		(texture as Texture | CubeTexture).reload(path, { keepUrl: true, onLoad: onEnd, onError: onEnd });
	}
}
