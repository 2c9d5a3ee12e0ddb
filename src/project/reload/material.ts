import { Material, type PlainRecord } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { isTextureUsed } from "../../tools/texture/in-use.ts";
import { rememberMaterial } from "../material-files.ts";

/** Puts the material that a file describes in the place of the one that the scene has of it. */
export function reloadMaterial({ layout: { preview, inspector } }: EditorWindow, data: PlainRecord): number {
	const { scene } = preview;
	const old = scene?.materials.find(({ uniqueId }) => uniqueId === data.uniqueId);
	const material = scene && old && Material.Parse(data, scene, getProjectAssetsRootUrl() ?? "");
	if (!material) {
		return 0;
	}
	const { id, uniqueId } = old;
	for (const mesh of scene.meshes.filter((mesh) => mesh.material === old)) {
		mesh.material = material;
	}
	for (const { subMaterials } of scene.multiMaterials) {
		for (const [index, part] of subMaterials.entries()) {
			subMaterials[index] = part === old ? material : part;
		}
	}
	const textures = old.getActiveTextures();
	old.dispose();
	Object.assign(material, { id, uniqueId });
	rememberMaterial(scene, material);

	for (const texture of textures.filter((texture) => !isTextureUsed(texture))) {
		texture.dispose();
	}
	if (inspector.state.editedObject === old) {
		inspector.setEditedObject(material);
	}
	return 1;
}
