import { type BaseTexture, Material, type NodeMaterial, type PlainRecord } from "korvale";
import { normalizeNodeMaterialUniqueIds } from "../../tools/block-ids.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { getOwner, giveToLink, inheritOwner, listShown } from "../../tools/scene/contents.ts";
import { isTextureUsed } from "../../tools/texture/in-use.ts";
import { withOwnNames } from "../material-files.ts";

/** Gives a material another graph. It stays the same object, so whoever wears it needn't know. */
export function replaceGraph(material: NodeMaterial, data: PlainRecord): void {
	const textures = material.getActiveTextures();
	material.parseSerializedObject(withOwnNames(data, material), getProjectAssetsRootUrl() ?? "");
	material.build();
	normalizeNodeMaterialUniqueIds(material, data);
	endFormerTextures(material, textures);
}

/** Puts what a record describes in the place of a material, wherever that is worn. Null for records that hold none. */
export function replaceMaterial(old: Material, data: PlainRecord): Material | null {
	const scene = old.getScene();
	const material = Material.Parse(withOwnNames(data, old), scene, getProjectAssetsRootUrl() ?? "");
	if (!material) {
		return null;
	}
	for (const mesh of listShown(scene, "meshes").filter((mesh) => mesh.material === old)) {
		mesh.material = material;
	}
	for (const { subMaterials } of listShown(scene, "multiMaterials")) {
		for (const [index, part] of subMaterials.entries()) {
			subMaterials[index] = part === old ? material : part;
		}
	}
	inheritOwner(material, old);
	const { materials = [] } = getOwner(old)?.content ?? {};
	materials.splice(materials.indexOf(old), 1, material);
	const textures = old.getActiveTextures();
	old.dispose();
	endFormerTextures(material, textures);
	return material;
}

/** The textures that a material has got belong to whom it belongs to. Those that it had before end, unless others show them. */
export function endFormerTextures(material: Material, former: readonly BaseTexture[]): void {
	const textures = material.getActiveTextures();
	const link = getOwner(material);
	const come = textures.filter((texture) => !former.includes(texture));
	if (link) {
		giveToLink(come, link);
		link.content?.textures.push(...come);
	}
	for (const texture of former.filter((texture) => !textures.includes(texture) && !isTextureUsed(texture))) {
		texture.dispose();
	}
}
