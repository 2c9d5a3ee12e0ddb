/*
 * Creates materials of many kinds in a given scene, each with a name to start with and new ids.
 * PBR, standard and node materials also pass through a step that sets up image processing and the
 * number of lights. The others come from one factory, which turns a class, a name and optional
 * settings into an add function.
 */
import { Color3, type Material, NodeMaterial, PBRMaterial, type Scene, StandardMaterial } from "korvale";
import {
	CellMaterial,
	FireMaterial,
	GradientMaterial,
	GridMaterial,
	LavaMaterial,
	NormalMaterial,
	SkyMaterial,
	TriPlanarMaterial,
	WaterMaterial,
} from "korvale-materials";
import { configureSimultaneousLightsForMaterial } from "../../tools/material/lights.ts";
import { giveNewIds } from "../../tools/new-ids.ts";

export function addPBRMaterial(scene: Scene): PBRMaterial {
	return processImageLast(giveNewIds(new PBRMaterial("New PBR Material", scene)));
}

export function addStandardMaterial(scene: Scene): StandardMaterial {
	return processImageLast(giveNewIds(new StandardMaterial("New Standard Material", scene)));
}

/**
 * `Object.assign` copies the settings shallowly, and the same settings object serves every later
 * call. Numbers and booleans are fine there, but an object in it would be shared by all materials
 * made this way.
 */
const adder =
	<T extends Material>(type: new (name: string, scene: Scene) => T, name: string, settings?: Partial<T>) =>
	(scene: Scene): T =>
		Object.assign(giveNewIds(new type(name, scene)), settings);

export const addSkyMaterial = adder(SkyMaterial, "New Sky Material");
export const addGridMaterial = adder(GridMaterial, "New Grid Material");
export const addNormalMaterial = adder(NormalMaterial, "New Normal Material");
export const addWaterMaterial = adder(WaterMaterial, "New Water Material", { waveCount: 1, waveHeight: 0 });
/**
 * Calls `adder` anew for each material, so that each gets its own `Color3` instead of one common
 * fog colour.
 */
export const addLavaMaterial = (scene: Scene): LavaMaterial =>
	adder(LavaMaterial, "New Lava Material", { fogColor: new Color3(0.2, 0.2, 0.2) })(scene);
export const addTriPlanarMaterial = adder(TriPlanarMaterial, "New TriPlanar Material", { tileSize: 64 });
export const addCellMaterial = adder(CellMaterial, "New Cell Material", { computeHighLevel: true });
export const addFireMaterial = adder(FireMaterial, "New Fire Material");
export const addGradientMaterial = adder(GradientMaterial, "New Gradient Material");

export function addNodeMaterial(scene: Scene): NodeMaterial {
	const material = giveNewIds(new NodeMaterial("New Node Material", scene));
	// The default graph has to be there before `build()`, which works on it.
	material.setToDefault();
	material.build();
	return processImageLast(material);
}

/** Colours are finished once for the whole picture, not in each material. */
function processImageLast<T extends PBRMaterial | StandardMaterial | NodeMaterial>(material: T): T {
	material.imageProcessingConfiguration.applyByPostProcess = true;
	configureSimultaneousLightsForMaterial(material);
	return material;
}
