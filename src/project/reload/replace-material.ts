import { type BaseTexture, Material, NodeMaterial, type PlainRecord } from "korvale";
import { createScratch } from "../../kinds/files/file-for-each.ts";
import { UnreadMaterial } from "../../kinds/mesh/unread-material.ts";
import { normalizeNodeMaterialUniqueIds } from "../../tools/block-ids.ts";
import { isColor3 } from "../../tools/guards/math.ts";
import { raiseLightCount } from "../../tools/material/lights.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { getOwner, giveToLink, inheritOwner, listShown, listUndone } from "../../tools/scene/contents.ts";
import { isTextureUsed } from "../../tools/texture/in-use.ts";
import { withOwnNames } from "../material-files.ts";

/** Gives a material another graph. It stays the same object, so meshes that use it needn't know. */
export function replaceGraph(material: NodeMaterial, data: PlainRecord): void {
	const textures = material.getActiveTextures();
	material.parseSerializedObject(withOwnNames(data, material), getProjectAssetsRootUrl() ?? "");
	material.build();
	normalizeNodeMaterialUniqueIds(material, data);
	exchangeTextures(material, textures);
}

/** Wherever a material is used, also by what undo can bring back. */
export function wearInstead(old: Material, material: Material): void {
	const scene = old.getScene();
	for (const mesh of listShown(scene, "meshes").filter((mesh) => mesh.material === old)) {
		mesh.material = material;
	}
	for (const object of listUndone()) {
		for (const [key, value] of Object.entries(object)) {
			if (value === old) {
				Reflect.set(object, key, material);
			}
		}
	}
	for (const { subMaterials } of listShown(scene, "multiMaterials")) {
		for (const [index, part] of subMaterials.entries()) {
			subMaterials[index] = part === old ? material : part;
		}
	}
}

/** Replaces a material with what a record describes, wherever that is used. Null for records that hold none. */
export function replaceMaterial(old: Material, data: PlainRecord): Material | null {
	const scene = old.getScene();
	const material = Material.Parse(withOwnNames(data, old), scene, getProjectAssetsRootUrl() ?? "");
	if (!material) {
		return null;
	}
	wearInstead(old, material);
	inheritOwner(material, old);
	const { materials = [] } = getOwner(old)?.content ?? {};
	materials.splice(materials.indexOf(old), 1, material);
	const textures = old.getActiveTextures();
	old.dispose();
	exchangeTextures(material, textures);
	return material;
}

/** New textures of a material belong to the same link as the material. Previous ones are disposed if nothing else uses them. */
function exchangeTextures(material: Material, previous: readonly BaseTexture[]): void {
	const textures = material.getActiveTextures();
	const link = getOwner(material);
	const added = textures.filter((texture) => !previous.includes(texture));
	if (link) {
		giveToLink(added, link);
		link.content?.textures.push(...added);
	}
	for (const texture of previous.filter((texture) => !textures.includes(texture) && !isTextureUsed(texture))) {
		texture.dispose();
	}
}

/** Adds the default values to a material's record, since files may leave them out. */
export function completeLook(record: PlainRecord): PlainRecord {
	const sample = record.customType === "KORVALE.NodeMaterial" ? null : Material.Parse(record, createScratch().scene);
	if (!sample) {
		return record;
	}
	raiseLightCount(sample);
	const look = sample.serialize();
	sample.dispose(true, true);
	return look;
}

/** The ids of textures don't affect how a material looks. */
const toText = (value: unknown) => JSON.stringify(value, (key, part) => (key === "uniqueId" ? undefined : part));

/**
 * Gives a material the whole look of another, and returns it. It stays the same object unless that is of another kind, and so do its
 * colours: animations move them, and an undo may still have to change them.
 */
export function changeLook(material: Material, look: PlainRecord): Material {
	const now = material.serialize();
	if (material instanceof UnreadMaterial || look.customType !== now.customType) {
		return replaceMaterial(material, look) ?? material;
	}
	const wanted = withOwnNames(look, now);
	const changed = Object.keys({ ...now, ...wanted }).filter((key) => toText(now[key]) !== toText(wanted[key]));
	if (changed.length === 0) {
		return material;
	}
	if (material instanceof NodeMaterial) {
		replaceGraph(material, look);
		return material;
	}
	const textures = material.getActiveTextures();
	const values: PlainRecord = material;
	const colors = Object.entries(values).filter(([key, value]) => changed.includes(key) && isColor3(value));
	// `_readRecord` keeps the present values when the record has none.
	material.metadata = wanted.metadata ? material.metadata : null;
	material.animations = wanted.animations ? material.animations : null;
	material._readRecord(Object.fromEntries(changed.map((key) => [key, wanted[key]])), getProjectAssetsRootUrl() ?? "");
	for (const [key, color] of colors) {
		values[key] = color.copyFrom(values[key]);
	}
	exchangeTextures(material, textures);
	return material;
}
