import type { Material, PBRMaterial } from "korvale";
import { isNodeMaterial, isPBRMaterial, isStandardMaterial } from "../guards/material.ts";

/** Lets a surface be lit by more lights at once than the engine does by itself. */
export function configureSimultaneousLightsForMaterial(material: Material): void {
	if (isPBRMaterial(material) || isStandardMaterial(material) || isNodeMaterial(material)) {
		(material as PBRMaterial).maxSimultaneousLights = 8; // all three have it
	}
}
