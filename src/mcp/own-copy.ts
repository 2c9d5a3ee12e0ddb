import type { Material, Scene } from "korvale";
import { loadImportedMaterial } from "../project/load/material-asset.ts";
import { findMaterialFile } from "../project/material-files.ts";
import { getFileNumber } from "../project/reload/material-copies.ts";
import { isLinked } from "../tools/scene/contents.ts";
import { getProjectFolder } from "./project.ts";

/**
 * Prepares a material that an agent assigns to something. Materials of linked scenes are disposed when the link is loaded again,
 * so the scene gets its own copy, from the same file.
 */
export function withOwnMaterial<T>(scene: Scene, material: Material, use: (own: Material) => T): T | Promise<T> {
	return isLinked(material) ? loadOwn(scene, material).then(use) : use(material);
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
