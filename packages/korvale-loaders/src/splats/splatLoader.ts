import { BuildInContainer, CreateContainerPlugin, GaussianSplattingMesh, SceneLoader } from "korvale";
import { readPly } from "./readPly.ts";
import { readSog } from "./readSog.ts";
import { readSplat } from "./readSplat.ts";
import { readSpz } from "./readSpz.ts";
import type { SplatFile } from "./writeSplat.ts";

const readers: Record<string, (bytes: Uint8Array<ArrayBuffer>) => SplatFile | Promise<SplatFile>> = {
	".ply": readPly,
	".splat": readSplat,
	".spz": readSpz,
	".sog": readSog,
};

/** Captures of the real world: soft spots in place of surfaces. */
export const splatLoader = CreateContainerPlugin({
	name: "splat",
	extensions: Object.fromEntries(Object.keys(readers).map((extension) => [extension, { isBinary: true }])),
	async load({ scene, data, fileName }) {
		const extension = /\.[^./]*$/.exec(fileName)?.[0].toLowerCase() ?? "";
		const read = readers[extension] ?? readPly;
		const { splats, harmonics } = await read(new Uint8Array(data as ArrayBuffer)); // as asked for
		return BuildInContainer(scene, () => {
			new GaussianSplattingMesh(fileName.replace(/\.[^.]*$/, ""), scene).updateData(splats, harmonics);
		});
	},
});

SceneLoader.RegisterPlugin(splatLoader);
