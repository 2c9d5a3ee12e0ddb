/*
 * Loads a model in three steps: the bytes are read into parts, the files of materials that the
 * model names are fetched, and then materials and meshes are built in one container. Building
 * waits until all texts have arrived or failed. The parts share one map of materials by name, to
 * which `buildPart` adds those that no file defines. Importing the module is enough to register
 * the loader.
 */
import {
	BuildInContainer,
	CreateContainerPlugin,
	LinesMesh,
	LoadFile,
	Mesh,
	type PlainRecord,
	type Scene,
	SceneLoader,
	StandardMaterial,
	VertexData,
} from "korvale";
import { decodeText } from "../decodeText.ts";
import { folderOf } from "../folderOf.ts";
import { readInWorker } from "../readInWorker.ts";
import { buildMaterials } from "./mtl.ts";
import type { ObjPart } from "./objParts.ts";

async function loadLibraries(urls: string[], fileName: string, encoding: string | undefined, options: PlainRecord): Promise<string[]> {
	const { preprocessUrlAsync, otherEncoding } = options;
	return Promise.all(
		urls.map(async (url) => {
			try {
				const bytes = new Uint8Array(await LoadFile(preprocessUrlAsync ? await preprocessUrlAsync(url) : url));
				// Parts find their materials by name, so these files are decoded with the encoding
				// that the model's own names needed.
				return encoding ? new TextDecoder(encoding).decode(bytes) : decodeText(bytes, otherEncoding);
			} catch (error) {
				// The shapes are worth having without their colours.
				console.warn(`"${fileName}" loads without its materials. ${(error as Error).message}`);
				// An empty text defines no materials, and the other files still load.
				return "";
			}
		}),
	);
}

/**
 * Options, under "obj": `preprocessUrlAsync` (URL → URL) for the files of materials; `otherEncoding` for models whose names can't be
 * UTF-8.
 */
export const objLoader = CreateContainerPlugin({
	name: "obj",
	extensions: { ".obj": { isBinary: true, takesChunks: true } },
	async load({ scene, data, rootUrl, fileName, names, options }) {
		const folder = folderOf(rootUrl, fileName);
		const { parts, libraries, encoding, place } = await readInWorker("obj", data, options.otherEncoding);
		if (parts.length === 0) {
			throw new Error("it holds no shapes");
		}
		const urls = libraries.map((name) => folder + name);
		const materialTexts = await loadLibraries(urls, fileName, encoding, options);
		return BuildInContainer(scene, () => {
			const materials = buildMaterials(materialTexts, scene, folder);
			for (const part of parts) {
				if (!names || names.has(part.name)) {
					const [x, y, z] = place as [number, number, number];
					// Vertices are stored less `place`, and the position adds it again: with a
					// place of 500000, a z of 500003 becomes -3 in a mesh that stands at -500000.
					// `0 - z` keeps 0 as it is, where `-z` would give -0.
					buildPart(part, materials, scene).position.set(x, y, 0 - z); // mirrored, as its vertices
				}
			}
		});
	},
});

function buildPart(part: ObjPart, materials: Map<string, StandardMaterial>, scene: Scene): Mesh {
	const { name, positions, normals, uvs, colors, indices } = part;
	const mesh = part.shape === "lines" ? new LinesMesh(name, scene) : new Mesh(name, scene);
	Object.assign(new VertexData(), { positions, normals, uvs, colors, indices }).applyToMesh(mesh);
	const material = part.material === null ? null : (materials.get(part.material) ?? new StandardMaterial(part.material, scene));
	if (part.material !== null && material) {
		// Later parts that name the same undefined material then share this one instead of making
		// their own.
		materials.set(part.material, material);
	}
	if (mesh instanceof LinesMesh) {
		// Lines take over just the colour and alpha. The clone keeps later changes to the mesh's
		// colour out of the shared material.
		mesh.color = material?.diffuseColor.clone() ?? mesh.color;
		mesh.alpha = material?.alpha ?? 1;
		return mesh;
	}
	mesh.useFlatShading = part.isFlat && part.shape === "faces";
	mesh.material = part.shape === "points" ? makePointMaterial(material, normals !== null, scene) : material;
	return mesh;
}

/** A copy: other parts may show the same material on faces. */
function makePointMaterial(source: StandardMaterial | null, hasNormals: boolean, scene: Scene): StandardMaterial {
	const copy = source?.clone(`${source.name} (points)`) as StandardMaterial | undefined; // copies are of their source's class
	const material = copy ?? new StandardMaterial("points", scene);
	material.pointsCloud = true;
	if (!hasNormals) {
		// Nothing says which side the light meets.
		material.disableLighting = true;
		// With lighting off, the emissive colour has to show what the diffuse one would.
		material.emissiveColor = material.diffuseColor.clone();
	}
	return material;
}

SceneLoader.RegisterPlugin(objLoader);
