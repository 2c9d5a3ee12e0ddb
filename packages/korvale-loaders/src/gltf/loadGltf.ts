/*
 * Loads one file: its bytes are taken apart, its required extensions checked, its resources
 * awaited, and only then are objects built in a container.
 */
import { BuildInContainer, type ContainerLoader } from "korvale";
import { folderOf } from "../folderOf.ts";
import { buildScene } from "./buildScene.ts";
import { knownMaterialExtensions } from "./materials.ts";
import { readGltfFile } from "./readFile.ts";
import { loadResources } from "./resources.ts";

const knownExtensions = new Set([
	...knownMaterialExtensions,
	"KHR_texture_transform",
	"KHR_texture_basisu",
	"KHR_lights_punctual",
	"KHR_mesh_quantization",
	"KHR_draco_mesh_compression",
	"EXT_meshopt_compression",
	"EXT_mesh_gpu_instancing",
	"EXT_texture_webp",
	"EXT_texture_avif",
]);

export async function loadGltf({ scene, data, rootUrl, fileName, names, options }: Parameters<ContainerLoader["load"]>[0]) {
	// The folder comes from the full name, the file name loses its own: "models/car.glb" becomes
	// "car.glb".
	const source = { ...readGltfFile(data), rootUrl: folderOf(rootUrl, fileName), fileName: fileName.replace(/.*\//, ""), options };
	// Only required extensions stop the load. Unknown ones that a file merely uses don't.
	const unknown = (source.json.extensionsRequired ?? []).filter((name) => !knownExtensions.has(name));
	if (unknown.length > 0) {
		throw new Error(`it needs ${unknown.join(", ")}, which isn't supported`);
	}
	const resources = await loadResources(source);
	return BuildInContainer(scene, () => buildScene(source, resources, scene, names));
}
