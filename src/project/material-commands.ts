/*
 * Provides two lists of commands that each create one kind of material in a scene. Every entry
 * pairs an id and a text with a function that takes the scene, so nothing is constructed until a
 * command runs. A material gets new ids right after its construction. PBR, standard and node
 * materials then pass through a shared step for image processing and lights, which the library
 * materials skip.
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
import { configureSimultaneousLightsForMaterial } from "../tools/material/lights.ts";
import { giveNewIds } from "../tools/new-ids.ts";

/**
 * Works in two steps: the first call fixes the class, name and settings, the second constructs a
 * material in a scene. `Object.assign` comes last, so the settings replace what the constructor
 * set, and without settings it changes nothing. All materials of one adder receive the same
 * setting values: numbers and booleans can be passed directly, but an object would be shared
 * between them, so it must be created inside `make`.
 */
const adder =
	<T extends Material>(type: new (name: string, scene: Scene) => T, name: string, settings?: Partial<T>) =>
	(scene: Scene): T =>
		Object.assign(giveNewIds(new type(name, scene)), settings);

const addPBRMaterial = (scene: Scene) => processImageLast(adder(PBRMaterial, "New PBR Material")(scene));
const addStandardMaterial = (scene: Scene) => processImageLast(adder(StandardMaterial, "New Standard Material")(scene));

function addNodeMaterial(scene: Scene): NodeMaterial {
	const material = giveNewIds(new NodeMaterial("New Node Material", scene));
	// This gives the material its default graph, which `build` then works on, so the order
	// matters.
	material.setToDefault();
	material.build();
	return processImageLast(material);
}

/** Tone mapping happens once for the whole frame, not in each material. */
function processImageLast<T extends PBRMaterial | StandardMaterial | NodeMaterial>(material: T): T {
	material.imageProcessingConfiguration.applyByPostProcess = true;
	configureSimultaneousLightsForMaterial(material);
	return material;
}

interface MaterialCommand {
	id: string;
	text: string;
	/** The new material is used by nothing yet. */
	make(scene: Scene): Material;
}

export const materialCommands: readonly MaterialCommand[] = [
	{ id: "add-pbr-material", text: "PBR Material", make: addPBRMaterial },
	{ id: "add-standard-material", text: "Standard Material", make: addStandardMaterial },
	{ id: "add-node-material", text: "Node Material", make: addNodeMaterial },
];

/** Menus list them under "Materials Library". */
export const libraryMaterialCommands: readonly MaterialCommand[] = [
	{ id: "add-sky-material", text: "Sky Material", make: adder(SkyMaterial, "New Sky Material") },
	{ id: "add-grid-material", text: "Grid Material", make: adder(GridMaterial, "New Grid Material") },
	{ id: "add-normal-material", text: "Normal Material", make: adder(NormalMaterial, "New Normal Material") },
	{ id: "add-water-material", text: "Water Material", make: adder(WaterMaterial, "New Water Material", { waveCount: 1, waveHeight: 0 }) },
	{
		id: "add-lava-material",
		text: "Lava Material",
		// Each one needs a colour of its own.
		make: (scene) => adder(LavaMaterial, "New Lava Material", { fogColor: new Color3(0.2, 0.2, 0.2) })(scene),
	},
	{
		id: "add-tri-planar-material",
		text: "Tri-Planar Material",
		make: adder(TriPlanarMaterial, "New TriPlanar Material", { tileSize: 64 }),
	},
	{ id: "add-cell-material", text: "Cell Material", make: adder(CellMaterial, "New Cell Material", { computeHighLevel: true }) },
	{ id: "add-fire-material", text: "Fire Material", make: adder(FireMaterial, "New Fire Material") },
	{ id: "add-gradient-material", text: "Gradient Material", make: adder(GradientMaterial, "New Gradient Material") },
];
