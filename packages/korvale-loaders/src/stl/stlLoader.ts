import { BuildInContainer, CreateContainerPlugin, Mesh, SceneLoader, VertexData } from "korvale";
import { mirrorZ } from "../mirrorZ.ts";
import { readStl } from "./readStl.ts";

export const stlLoader = CreateContainerPlugin({
	name: "stl",
	extensions: { ".stl": { isBinary: true } },
	async load({ scene, data, fileName }) {
		const solids = readStl(typeof data === "string" ? (new TextEncoder().encode(data).buffer as ArrayBuffer) : data);
		return BuildInContainer(scene, () => {
			for (const { name, positions, normals } of solids) {
				const vertexData = new VertexData();
				vertexData.positions = mirrorZ(positions);
				vertexData.normals = mirrorZ(normals);
				vertexData.indices = Uint32Array.from({ length: positions.length / 3 }, (_, index) => index);
				vertexData.applyToMesh(new Mesh(name || fileName.replace(/.*\/|\.[^./]*$/g, ""), scene));
			}
		});
	},
});

SceneLoader.RegisterPlugin(stlLoader);
