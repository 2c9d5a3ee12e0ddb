import { BuildInContainer, CreateContainerPlugin, LoadText, Mesh, SceneLoader, StandardMaterial, VertexData } from "korvale";
import { folderOf } from "../folderOf.ts";
import { mirrorZ } from "../mirrorZ.ts";
import { buildMaterials } from "./mtl.ts";
import { readObj } from "./readObj.ts";

async function loadLibraries(names: string[], rootUrl: string, fileName: string): Promise<string[]> {
	return Promise.all(
		names.map((name) =>
			LoadText(rootUrl + name).catch((error: Error) => {
				// The shapes are worth having without their colours.
				console.warn(`"${fileName}" loads without its materials. ${error.message}`);
				return "";
			}),
		),
	);
}

export const objLoader = CreateContainerPlugin({
	name: "obj",
	extensions: { ".obj": { isBinary: false } },
	async load({ scene, data, rootUrl, fileName, names }) {
		const folder = folderOf(rootUrl, fileName);
		const { parts, libraries } = readObj(typeof data === "string" ? data : new TextDecoder().decode(data));
		if (parts.length === 0) {
			throw new Error("it holds no shapes");
		}
		const materialTexts = await loadLibraries(libraries, folder, fileName);
		return BuildInContainer(scene, () => {
			const materials = buildMaterials(materialTexts, scene, folder);
			for (const part of parts) {
				if (names && !names.has(part.name)) {
					continue;
				}
				const mesh = new Mesh(part.name, scene);
				const vertexData = new VertexData();
				Object.assign(vertexData, part.data);
				const positions = mirrorZ(part.data.positions);
				vertexData.normals = part.data.normals ? mirrorZ(part.data.normals) : new Float32Array(positions.length);
				if (!part.data.normals) {
					VertexData.ComputeNormals(positions, part.data.indices, vertexData.normals);
				}
				vertexData.applyToMesh(mesh);
				mesh.useFlatShading = part.data.normals === null && !part.isSmooth;
				if (part.material) {
					const material = materials.get(part.material) ?? new StandardMaterial(part.material, scene);
					materials.set(part.material, material);
					mesh.material = material;
				}
			}
		});
	},
});

SceneLoader.RegisterPlugin(objLoader);
