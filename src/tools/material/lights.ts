import type { Material, PBRMaterial, PlainRecord } from "korvale";
import { isNodeMaterial, isPBRMaterial, isStandardMaterial } from "../guards/material.ts";

/** The maximum number of lights on a surface: the engine's default, and that of the editor's scenes. */
const [engineCount, editorCount] = [4, 8];

const takesLights = (material: Material): material is PBRMaterial =>
	isPBRMaterial(material) || isStandardMaterial(material) || isNodeMaterial(material);

/** Allows more lights on a surface than the engine's default. */
export function configureSimultaneousLightsForMaterial(material: Material): void {
	if (takesLights(material)) {
		material.maxSimultaneousLights = editorCount;
	}
}

/**
 * The same for a material that was read, and for the record of one that is written: otherwise the next save would change files
 * without an edit. A limit chosen by the user stays.
 */
export function raiseLightCount(material: Material, record: PlainRecord = material): void {
	if (takesLights(material) && record["maxSimultaneousLights"] === engineCount) {
		record["maxSimultaneousLights"] = editorCount;
	}
}
