import type { Material } from "korvale";
import { listShown } from "../scene/contents.ts";

/** Whether a mesh uses the material, or a part of a mesh does, so that it must not end. */
export const isMaterialUsed = (material: Material): boolean =>
	material.getBoundMeshes().length > 0 ||
	listShown(material.getScene(), "multiMaterials").some(({ subMaterials }) => subMaterials.includes(material));
