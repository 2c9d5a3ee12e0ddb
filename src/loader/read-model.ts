import { basename, dirname, extname, isAbsolute, join, normalize, relative } from "desktop-shell/paths";
import {
	type AssetContainer,
	type BaseTexture,
	type CubeTexture,
	type HDRCubeTexture,
	LoadAssetContainerAsync,
	type LoadOptions,
	type PlainRecord,
	type Scene,
	type Texture,
} from "korvale";
import { isCubeTexture, isHDRCubeTexture, isTexture } from "../tools/guards/texture.ts";
import { assimpLoaderName } from "./assimp/loader.ts";
import { findNamedFile, findNamedImage, type ListFolder, listFolder, listOnce } from "./named-files.ts";
import { findUsualEncoding } from "./usual-encoding.ts";

export interface ReadingHooks extends Pick<LoadOptions, "onProgress"> {
	/** Called with the name of each missing image or material file that the model refers to. */
	onMissing?(name: string): void;
	/** Scales models that state their unit. Otherwise they keep the numbers of their files. */
	isInCentimetres?: boolean;
	/** Lists folders where `listFolder` isn't available. */
	list?: ListFolder;
}

/** Models may refer to files in other folders. */
function getLoaderPluginOptions(modelPath: string, list: ListFolder, { onMissing, isInCentimetres }: ReadingHooks): PlainRecord {
	const find = (tellMissing?: ReadingHooks["onMissing"]) => async (url: string) => {
		if (!isAbsolute(url)) {
			return url;
		}
		const name = relative(dirname(modelPath), url);
		const path = await findNamedFile(modelPath, name, list);
		if (!path) {
			tellMissing?.(name);
		}
		return path ?? normalize(url);
	};
	return {
		// Not told of missing files: without its data the model fails anyway, and its images are looked for once it is loaded.
		gltf: { preprocessUrlAsync: find() },
		obj: { preprocessUrlAsync: find(onMissing), otherEncoding: findUsualEncoding() },
		[assimpLoaderName]: { onMissing, list, isInCentimetres },
	};
}

/** Skies come from files, too. */
const isFromFile = (texture: BaseTexture): texture is Texture | CubeTexture | HDRCubeTexture =>
	isTexture(texture) || isCubeTexture(texture) || isHDRCubeTexture(texture);

/** Finds images beside the model whose paths in the model are wrong. */
async function findMisnamed({ textures }: AssetContainer, modelPath: string, list: ListFolder, { onMissing }: ReadingHooks): Promise<void> {
	const folder = dirname(modelPath);
	await Promise.all(
		textures.filter(isFromFile).map(async (texture) => {
			const isPicture = isTexture(texture);
			if (!texture.url || (isPicture && texture._buffer) || /^[a-z][a-z0-9+.-]+:/i.test(texture.url)) {
				return;
			}
			const url = isAbsolute(texture.url) ? texture.url : join(folder, texture.url);
			const path = await (isPicture ? findNamedImage : findNamedFile)(modelPath, relative(folder, url), list);
			texture.name = texture.url = path ?? url;
			if (!path) {
				onMissing?.(url.replace(`${folder}/`, ""));
			} else if (path !== normalize(url)) {
				texture.reload(path);
			}
		}),
	);
}

/** Reads a model file, as the editor does wherever it shows one. Nothing is added to the scene yet. */
export async function readModel(scene: Scene, path: string, hooks: ReadingHooks = {}): Promise<AssetContainer> {
	const list = listOnce(hooks.list ?? listFolder);
	const model = await LoadAssetContainerAsync(basename(path), scene, {
		rootUrl: `${dirname(path)}/`,
		pluginExtension: extname(path).toLowerCase(),
		pluginOptions: getLoaderPluginOptions(path, list, hooks),
		...(hooks.onProgress && { onProgress: hooks.onProgress }),
	});
	await findMisnamed(model, path, list, hooks);
	return model;
}
