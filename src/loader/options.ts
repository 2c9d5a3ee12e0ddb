import { isAbsolute, normalize } from "desktop-shell/paths";
import type { PlainRecord } from "korvale";

/** How the editor reads model files, wherever it does: models may use pictures of the folders beside their own. */
export function getLoaderPluginOptions(): PlainRecord {
	return {
		gltf: { preprocessUrlAsync: async (address: string) => (isAbsolute(address) ? normalize(address) : address) },
	};
}
