import type { Material, PlainRecord, Scene } from "korvale";
import { isAsset } from "../assets/index.ts";
import { loadImportedMaterial } from "../project/load/material-asset.ts";
import { findMaterialFile } from "../project/material-files.ts";
import { getFileNumber } from "../project/reload/material-copies.ts";
import { isLinked } from "../tools/scene/contents.ts";
import { resolveMaterial } from "./objects.ts";
import { getProjectFolder, resolveProjectPath } from "./project.ts";

/**
 * Hands over the material that an agent's arguments name for something: one of the scene, or a file of the project. Materials of linked
 * scenes are disposed when the link is loaded again, so the scene gets its own copy, from the same file.
 */
export function withNamedMaterial<T>(
	scene: Scene,
	{ materialAssetPath, materialId, materialName }: PlainRecord,
	use: (own: Material) => T,
): T | Promise<T> {
	if (materialAssetPath) {
		return loadFile(scene, materialAssetPath).then(use);
	}
	const material = resolveMaterial(scene, materialId, materialName);
	return isLinked(material) ? loadOwn(scene, material).then(use) : use(material);
}

async function loadFile(scene: Scene, name: unknown): Promise<Material> {
	getProjectFolder("No project is open.");
	const path = await resolveProjectPath(name);
	if (!isAsset(path, "material")) {
		throw new Error(`"${name}" is not a ".material" asset.`);
	}
	const material = await loadImportedMaterial(scene, path);
	if (!material) {
		throw new Error(`Failed to load the material asset "${name}".`);
	}
	return material;
}

async function loadOwn(scene: Scene, linked: Material): Promise<Material> {
	const uniqueId = getFileNumber(linked);
	const path = uniqueId === undefined ? null : await findMaterialFile(getProjectFolder(), uniqueId);
	const own = path && (await loadImportedMaterial(scene, path));
	if (!own) {
		throw new Error(
			`The material "${linked.name}" belongs to a linked scene, and no ".material" file holds it. Use one of this scene, or make it with create_material.`,
		);
	}
	return own;
}
