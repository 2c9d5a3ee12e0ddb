import { basename, dirname, extname, isAbsolute, normalize } from "desktop-shell/paths";
import { type AssetContainer, LoadAssetContainerAsync, type LoadOptions, type PlainRecord, type Scene } from "korvale";

/** Models may use pictures of the folders beside their own. */
function getLoaderPluginOptions(): PlainRecord {
	return {
		gltf: { preprocessUrlAsync: async (address: string) => (isAbsolute(address) ? normalize(address) : address) },
	};
}

/** Reads a model file, as the editor does wherever it shows one. The scene has nothing of it yet. */
export function readModel(scene: Scene, path: string, onProgress?: LoadOptions["onProgress"]): Promise<AssetContainer> {
	return LoadAssetContainerAsync(basename(path), scene, {
		rootUrl: `${dirname(path)}/`,
		pluginExtension: extname(path).toLowerCase(),
		pluginOptions: getLoaderPluginOptions(),
		...(onProgress && { onProgress }),
	});
}
