import { type BaseTexture, Material, NodeMaterial, type PlainRecord } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { UnreadMaterial } from "../../kinds/mesh/unread-material.ts";
import { normalizeNodeMaterialUniqueIds } from "../../tools/block-ids.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { isTextureUsed } from "../../tools/texture/in-use.ts";
import { rememberMaterial } from "../material-files.ts";

/** Gives a material the graph of its file. It stays the same object, so whoever wears it needn't know. */
export function reloadNodeMaterial(material: NodeMaterial, data: PlainRecord): void {
	const { id, uniqueId } = material;
	const textures = material.getActiveTextures();
	material.parseSerializedObject({ ...data, id, uniqueId }, getProjectAssetsRootUrl() ?? "");
	material.build();
	normalizeNodeMaterialUniqueIds(material, data);
	rememberMaterial(material, data);
	disposeUnused(textures);
}

/** What the window for material graphs has saved. One that couldn't be drawn before may have been mended there. */
export function followNodeMaterial(editor: EditorWindow, data: PlainRecord): void {
	const material = editor.layout.preview.scene?.materials.find(({ uniqueId }) => uniqueId === data.uniqueId);
	if (material instanceof NodeMaterial || material instanceof UnreadMaterial) {
		reloadMaterial(editor, data);
	}
}

function disposeUnused(textures: readonly BaseTexture[]): void {
	for (const texture of textures.filter((texture) => !isTextureUsed(texture))) {
		texture.dispose();
	}
}

/** Puts the material that a file describes in the place of the one that the scene has of it. */
export function reloadMaterial({ layout: { preview, inspector } }: EditorWindow, data: PlainRecord): number {
	const { scene } = preview;
	const old = scene?.materials.find(({ uniqueId }) => uniqueId === data.uniqueId);
	if (old instanceof NodeMaterial && data.customType === "KORVALE.NodeMaterial") {
		reloadNodeMaterial(old, data);
		return 1;
	}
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
	rememberMaterial(material, data);
	disposeUnused(textures);
	if (inspector.state.editedObject === old) {
		inspector.setEditedObject(material);
	}
	return 1;
}
