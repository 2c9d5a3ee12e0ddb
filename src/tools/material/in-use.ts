import type { Material } from "korvale";
import { listShown } from "../scene/contents.ts";

/** Whether a mesh, or a part of one, uses the material, so that it must not be disposed. */
export const isMaterialUsed = (material: Material): boolean =>
	material.getBoundMeshes().length > 0 ||
	listShown(material.getScene(), "multiMaterials").some(({ subMaterials }) => subMaterials.includes(material));
