import { CreateContainerPlugin, SceneLoader } from "korvale";

/** Options, under "gltf": `preprocessUrlAsync` (URL → URL) for every file that the model refers to. */
export const gltfLoader = CreateContainerPlugin({
	name: "gltf",
	extensions: { ".gltf": { isBinary: true }, ".glb": { isBinary: true } },
	async load(request) {
		// Most games begin without a model of their own.
		const { loadGltf } = await import("./loadGltf.ts");
		return loadGltf(request);
	},
});

SceneLoader.RegisterPlugin(gltfLoader);
