import { PBRMaterial, type Scene, StandardMaterial } from "korvale";
import { configureSimultaneousLightsForMaterial } from "../../tools/material/lights.ts";
import { giveNewIds } from "../../tools/new-ids.ts";

export function addPBRMaterial(scene: Scene): PBRMaterial {
	return processImageLast(giveNewIds(new PBRMaterial("New PBR Material", scene)));
}

export function addStandardMaterial(scene: Scene): StandardMaterial {
	return processImageLast(giveNewIds(new StandardMaterial("New Standard Material", scene)));
}

/** Colours are finished once for the whole picture, not in each material. */
function processImageLast<T extends PBRMaterial | StandardMaterial>(material: T): T {
	material.imageProcessingConfiguration.applyByPostProcess = true;
	configureSimultaneousLightsForMaterial(material);
	return material;
}
