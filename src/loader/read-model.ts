import { basename, dirname, extname, isAbsolute, normalize } from "desktop-shell/paths";
import { type AssetContainer, LoadAssetContainerAsync, type LoadOptions, type PlainRecord, type Scene } from "korvale";
import { assimpLoaderName } from "./assimp/loader.ts";

interface ReadingHooks extends Pick<LoadOptions, "onProgress"> {
	/** Called for each picture that a converted model names and that isn't there: its slot stays empty. */
	onMissingPicture?(name: string): void;
}

/** Models may use pictures of the folders beside their own. */
function getLoaderPluginOptions({ onMissingPicture }: ReadingHooks): PlainRecord {
	return {
		gltf: { preprocessUrlAsync: async (address: string) => (isAbsolute(address) ? normalize(address) : address) },
		[assimpLoaderName]: { onMissingPicture },
	};
}

/** Reads a model file, as the editor does wherever it shows one. The scene has nothing of it yet. */
export function readModel(scene: Scene, path: string, hooks: ReadingHooks = {}): Promise<AssetContainer> {
	return LoadAssetContainerAsync(basename(path), scene, {
		rootUrl: `${dirname(path)}/`,
		pluginExtension: extname(path).toLowerCase(),
		pluginOptions: getLoaderPluginOptions(hooks),
		...(hooks.onProgress && { onProgress: hooks.onProgress }),
	});
}
