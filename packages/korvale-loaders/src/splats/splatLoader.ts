import { BuildInContainer, CreateContainerPlugin, GaussianSplattingMesh, SceneLoader } from "korvale";
import { readInWorker } from "../readInWorker.ts";

const kinds = { ".ply": "ply", ".splat": "splat", ".spz": "spz", ".sog": "sog" } as const;

/** Gaussian splats, captured from the real world: soft spots instead of surfaces. */
export const splatLoader = CreateContainerPlugin({
	name: "splat",
	extensions: Object.fromEntries(Object.keys(kinds).map((extension) => [extension, { isBinary: true, takesChunks: true }])),
	async load({ scene, data, fileName }) {
		const extension = /\.[^./]*$/.exec(fileName)?.[0].toLowerCase() as keyof typeof kinds; // others don't come here by themselves
		const { splats, harmonics } = await readInWorker(kinds[extension] ?? "ply", data);
		return BuildInContainer(scene, () => {
			new GaussianSplattingMesh(fileName, scene).updateData(splats, harmonics);
		});
	},
});

SceneLoader.RegisterPlugin(splatLoader);
