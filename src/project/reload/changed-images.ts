import { files, paths } from "desktop-shell/page";
import type { BaseTexture, InternalTexture, Scene } from "korvale";
import { consolePanel } from "../../tools/console-lines.ts";
import { forEachPooled } from "../../tools/pool.ts";
import { reasonOf } from "../../tools/reason.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { wait } from "../../tools/tools.ts";
import { loadFrom, reloadImage } from "./textures.ts";

const imagesAtOnce = 4;

/** Textures whose image file exists, and isn't as it was when they were loaded. */
async function findChanged(scene: Scene, isConcerned: (image: InternalTexture) => unknown): Promise<Map<BaseTexture, string>> {
	const shown = listShown(scene, "textures").flatMap((texture) => {
		const { url, tag } = texture.internalTexture ?? {};
		return url && paths.isAbsolute(url) && isConcerned(texture.internalTexture!) ? [{ texture, url, tag }] : [];
	});
	const names = [...new Set(shown.map(({ url }) => url))];
	const tags = names.length > 0 ? await files.getTags(names) : [];
	const present = new Map(names.map((name, index) => [name, tags[index]]));
	const changed = shown.filter(({ texture, url, tag }) => present.get(url) && present.get(url) !== tag && !texture.isDisposed);
	return new Map(changed.map(({ texture, url }) => [texture, url]));
}

/** If it can't be read, another program may still be writing it: then it is read again until its file rests. */
async function reloadWritten(scene: Scene, path: string): Promise<void> {
	const [before] = await files.getTags([path]);
	try {
		await reloadImage(scene, path);
	} catch (error) {
		await wait(500);
		const [now] = await files.getTags([path]);
		if (now === before) {
			throw error;
		}
		await reloadWritten(scene, path);
	}
}

/**
 * Updates textures whose image files have changed since they were loaded, or only those of one file. The previous version stays
 * visible until the new one can be read. Returns the number of changed files.
 */
export async function reloadChangedImages(scene: Scene, path?: string): Promise<number> {
	const changed = new Set((await findChanged(scene, ({ url, tag }) => tag && (path ?? url) === url)).values());
	await forEachPooled(changed, imagesAtOnce, async (path) => {
		try {
			await reloadWritten(scene, path);
		} catch (error) {
			consolePanel.error(`"${path}" has changed, but can't be read, so its previous version is still shown: ${reasonOf(error)}`);
		}
	});
	return changed.size;
}

/**
 * Loads images that were missing before, and exist now. An image that can't be read is tried again once its file has changed,
 * since it may have been incomplete.
 */
export const showReturnedImages = async (scene: Scene): Promise<void> => loadFrom(await findChanged(scene, ({ error }) => error));
