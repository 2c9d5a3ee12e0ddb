import { images, paths } from "desktop-shell/page";
import type { Scene } from "korvale";
import { isTexture } from "../../tools/guards/texture.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { type BaseSizes, readBaseSizes } from "../../tools/texture/base-size.ts";

/**
 * The sizes of all textures in a scene. For those that are still loading, the size is read from the file, so that an export
 * doesn't depend on how fast they load.
 */
export async function measureTextures(scene: Scene, projectFolder: string): Promise<BaseSizes> {
	const textures = listShown(scene, "textures");
	const sizes = readBaseSizes(textures);
	const names = new Map<string, number[]>();
	for (const { name, uniqueId } of textures.filter((texture) => isTexture(texture) && !sizes.has(texture.uniqueId))) {
		if (name.startsWith("assets/")) {
			names.set(name, [...(names.get(name) ?? []), uniqueId]);
		}
	}
	const measure = async ([name, users]: [string, number[]]) => {
		// The game itself reports missing images.
		const size = await images.metadata(paths.join(projectFolder, name)).catch(() => null);
		if (size?.width && size.height) {
			for (const user of users) {
				sizes.set(user, { width: size.width, height: size.height });
			}
		}
	};
	await Promise.all([...names].map(measure));
	return sizes;
}
