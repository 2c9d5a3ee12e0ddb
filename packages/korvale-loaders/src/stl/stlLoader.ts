/*
 * Hands the bytes of an .stl file to a worker and builds one mesh in the scene from each solid
 * that comes back.
 */
import { BuildInContainer, CreateContainerPlugin, Mesh, SceneLoader, VertexData } from "korvale";
import { readInWorker } from "../readInWorker.ts";

export const stlLoader = CreateContainerPlugin({
	name: "stl",
	extensions: { ".stl": { isBinary: true, takesChunks: true } },
	async load({ scene, data, fileName }) {
		const solids = await readInWorker("stl", data);
		return BuildInContainer(scene, () => {
			for (const { name, positions, normals, indices } of solids) {
				// A solid without a name takes that of the file: "models/part.stl" becomes "part".
				const mesh = new Mesh(name || fileName.replace(/.*\/|\.[^./]*$/g, ""), scene);
				Object.assign(new VertexData(), { positions, normals, indices }).applyToMesh(mesh);
			}
		});
	},
});

SceneLoader.RegisterPlugin(stlLoader);
