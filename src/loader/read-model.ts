import { basename, dirname, extname, isAbsolute, normalize, relative } from "desktop-shell/paths";
import { type AssetContainer, LoadAssetContainerAsync, type LoadOptions, type PlainRecord, type Scene } from "korvale";
import { isTexture } from "../tools/guards/texture.ts";
import { assimpLoaderName } from "./assimp/loader.ts";
import { findBeside, type ListFolder, listFolder, listOnce } from "./find-beside.ts";

export interface ReadingHooks extends Pick<LoadOptions, "onProgress"> {
	/** Called for each image and file of materials that the model names and that isn't there, by that name. */
	onMissing?(name: string): void;
	/** Looks into folders, where `listFolder` can't. */
	list?: ListFolder;
}

/** Models may use files of the folders beside their own. */
function getLoaderPluginOptions(folder: string, list: ListFolder, onMissing: ReadingHooks["onMissing"]): PlainRecord {
	const find = (tellMissing?: ReadingHooks["onMissing"]) => async (url: string) => {
		if (!isAbsolute(url)) {
			return url;
		}
		const name = relative(folder, url);
		const path = await findBeside(folder, name, list);
		if (!path) {
			tellMissing?.(name);
		}
		return path ?? normalize(url);
	};
	return {
		// Without its data it fails, and its images are looked for once it is there.
		gltf: { preprocessUrlAsync: find() },
		obj: { preprocessUrlAsync: find(onMissing) },
		[assimpLoaderName]: { onMissing, list },
	};
}

/** Gives textures their images that lie beside the model, though it names them otherwise. */
async function findMisnamed({ textures }: AssetContainer, folder: string, list: ListFolder, onMissing?: (name: string) => void) {
	await Promise.all(
		textures.filter(isTexture).map(async (texture) => {
			const { url, _buffer } = texture;
			if (!url || _buffer || !isAbsolute(url)) {
				return;
			}
			const path = await findBeside(folder, relative(folder, url), list);
			if (!path) {
				onMissing?.(url.replace(`${folder}/`, ""));
			} else if (path !== normalize(url)) {
				texture.name = path;
				texture.reload(path);
			}
		}),
	);
}

/** Reads a model file, as the editor does wherever it shows one. The scene has nothing of it yet. */
export async function readModel(scene: Scene, path: string, hooks: ReadingHooks = {}): Promise<AssetContainer> {
	const folder = dirname(path);
	const list = listOnce(hooks.list ?? listFolder);
	const model = await LoadAssetContainerAsync(basename(path), scene, {
		rootUrl: `${folder}/`,
		pluginExtension: extname(path).toLowerCase(),
		pluginOptions: getLoaderPluginOptions(folder, list, hooks.onMissing),
		...(hooks.onProgress && { onProgress: hooks.onProgress }),
	});
	await findMisnamed(model, folder, list, hooks.onMissing);
	return model;
}
