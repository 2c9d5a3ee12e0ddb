import type { Material, PBRMaterial, PlainRecord } from "korvale";
import { isNodeMaterial, isPBRMaterial, isStandardMaterial } from "../guards/material.ts";

/** How many lights reach a surface at once: by itself, and in the editor's scenes. */
const [engineCount, editorCount] = [4, 8];

const takesLights = (material: Material): material is PBRMaterial =>
	isPBRMaterial(material) || isStandardMaterial(material) || isNodeMaterial(material);

/** Lets a surface be lit by more lights at once than the engine does by itself. */
export function configureSimultaneousLightsForMaterial(material: Material): void {
	if (takesLights(material)) {
		material.maxSimultaneousLights = editorCount;
	}
}

/**
 * The same for a material that is read, and for the record of one that is written: otherwise the next save would change the
 * file of a scene that nobody has edited. Whoever has chosen another number keeps it.
 */
export function raiseLightCount(material: Material, record: PlainRecord = material): void {
	if (takesLights(material) && record["maxSimultaneousLights"] === engineCount) {
		record["maxSimultaneousLights"] = editorCount;
	}
}
