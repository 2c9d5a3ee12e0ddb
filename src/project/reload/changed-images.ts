import { files, paths } from "desktop-shell/page";
import type { Scene } from "korvale";
import { onAssetFailedObservable } from "../../tools/failed-assets.ts";
import { forEachPooled } from "../../tools/pool.ts";
import { reasonOf } from "../../tools/reason.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { loadFrom, reloadImage } from "./textures.ts";

const imagesAtOnce = 4;

/**
 * Updates textures whose image files have changed since they were loaded, or only those of one file. If a file is still being
 * written, the previous version stays visible until the next check. Returns the number of changed files.
 */
export async function reloadChangedImages(scene: Scene, path?: string): Promise<number> {
	const shown = listShown(scene, "textures").flatMap(({ internalTexture }) => {
		const { url, tag } = internalTexture ?? {};
		return url && tag && paths.isAbsolute(url) && (path ?? url) === url ? [{ url, tag }] : [];
	});
	const names = [...new Set(shown.map(({ url }) => url))];
	if (names.length === 0) {
		return 0;
	}
	const tags = new Map((await files.getTags(names)).map((tag, index) => [names[index]!, tag]));
	const changed = new Set(shown.filter(({ url, tag }) => tags.get(url) && tags.get(url) !== tag).map(({ url }) => url));
	await forEachPooled(changed, imagesAtOnce, async (path) => {
		try {
			await reloadImage(scene, path);
		} catch (error) {
			onAssetFailedObservable.notify(
				`"${path}" has changed, but can't be read, so its previous version is still shown: ${reasonOf(error)}`,
			);
		}
	});
	return changed.size;
}

/**
 * Loads images that were missing before, and exist now. An image that can't be read is tried again once its file has changed,
 * since it may have been incomplete.
 */
export async function showReturnedImages(scene: Scene): Promise<void> {
	const failed = listShown(scene, "textures").flatMap((texture) => {
		const { url, tag, error } = texture.internalTexture ?? {};
		return error && url && paths.isAbsolute(url) ? [{ texture, url, tag }] : [];
	});
	if (failed.length > 0) {
		const tags = await files.getTags(failed.map(({ url }) => url));
		const returned = failed.filter(({ texture, tag }, index) => tags[index] !== null && tags[index] !== tag && !texture.isDisposed);
		loadFrom(new Map(returned.map(({ texture, url }) => [texture, url])));
	}
}
